const STOPPED_CLOCK_TICKS = 2
const FAILED_RESUME_TICKS = 4

export interface OutputReading {
  state: AudioContextState
  clockS: number
  /** Something should be heard. */
  playing: boolean
}

/** Notices, from one reading a second, when the page's sound output has died. Answers why, or null. */
export function createOutputWatch() {
  let lastClockS = -1
  let badTicks = 0

  return ({ state, clockS, playing }: OutputReading): string | null => {
    if (state === 'closed') return 'the audio context closed'
    if (state !== 'running') {
      badTicks = playing ? badTicks + 1 : 0
      return badTicks >= FAILED_RESUME_TICKS ? 'the audio context would not resume' : null
    }
    const stands = lastClockS >= 0 && clockS <= lastClockS
    badTicks = stands ? badTicks + 1 : 0
    lastClockS = clockS
    return badTicks >= STOPPED_CLOCK_TICKS ? 'the audio clock stopped' : null
  }
}

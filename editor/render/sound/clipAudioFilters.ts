/*
 * Turns a clip's volume and equaliser into FFmpeg filter strings, volume first, which clipSound
 * chains ahead of its fades. Constant settings become plain numbers, and those that change nothing
 * yield no filter. A changing volume becomes an expression of time, a keyframed equaliser a list
 * of timed commands. Filter time is 0 where the stretch starts, so both add its fromMs to reach
 * clip time.
 */
import { clamp, num, times } from '../../model/numbers'
import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import { EQ_BAND_Q, bandGainDb, eqIsNeutral, flatEq } from '../../model/sound/eq'
import { eqAt } from '../../model/store/valuesAt'
import type { AudioEq, EditorClip, Keyframe } from '../../model/types'
import type { TimeSpan } from './soundLanes'

const EQ_STEP_MS = 80

/** A clip's volume and equaliser. The stretch tells which time of the clip the sound starts at. */
export function clipAudioFilters(clip: EditorClip, stretch: TimeSpan, prefix: string): string[] {
  return [...volumeFilters(clip, stretch), ...eqFilters(clip, stretch, prefix)]
}

function volumeFilters({ volume, keyframes = [] }: EditorClip, { fromMs }: TimeSpan): string[] {
  const read = (keyframe: Keyframe) => clamp(keyframe.volume ?? volume, 0, 2)
  const [first] = keyframes
  // Keyframes that all come to one volume need no expression; at exactly 1 even the filter is
  // dropped.
  if (!first || keyframes.every(keyframe => read(keyframe) === read(first))) {
    const level = first ? read(first) : clamp(volume, 0, 2)
    return level === 1 ? [] : [`volume=${num(level, 4)}`]
  }
  // The volume changes from one packet to the next; small ones make that smooth.
  const level = keyframeChannelExpr(keyframes, read, `(t+${num(fromMs / 1000, 4)})`, 'volume')
  return ['asetnsamples=n=256:p=0', `volume='${level}':eval=frame`]
}

function eqFilters(clip: EditorClip, stretch: TimeSpan, prefix: string): string[] {
  const isAnimated = clip.keyframes?.some(({ eq }) => eq) ?? false
  const start = (isAnimated ? eqAt(clip, stretch.fromMs) : clip.eq) ?? flatEq()
  const commands = isAnimated ? eqAutomationCommands(clip, stretch, prefix, start.bands) : ''
  // An animated equaliser that starts neutral keeps its filters, since the commands need them as
  // targets.
  if (!commands && eqIsNeutral(start)) return []
  // The commands address these names by index; the prefix keeps clips in one graph apart.
  const bands = start.bands.map(
    ({ hz }, i) =>
      `equalizer@${prefix}b${i}=f=${num(hz)}:t=q:w=${num(EQ_BAND_Q)}:g=${num(bandGainDb(start, hz), 3)}`,
  )
  return [
    ...(commands ? [`asendcmd=c='${commands}'`] : []),
    `highpass@${prefix}hp=f=${num(lowCut(start), 2)}`,
    ...bands,
    `lowpass@${prefix}lp=f=${num(highCut(start), 2)}`,
    `volume@${prefix}g=${num(gainOf(start), 4)}`,
  ]
}

/**
 * A cut of 0 also falls back to the edge of hearing.
 */
const lowCut = (eq: AudioEq) => eq.lowCutHz || 20
const highCut = (eq: AudioEq) => eq.highCutHz || 20_000
/**
 * Decibels to a factor: 6 dB gives about 1.995, a missing gain 1.
 */
const gainOf = (eq: AudioEq) => 10 ** ((eq.gainDb ?? 0) / 20)

/** Moves the equaliser along its keyframes; only values that have changed are sent. */
function eqAutomationCommands(
  clip: EditorClip,
  { fromMs, toMs }: TimeSpan,
  prefix: string,
  bands: AudioEq['bands'],
): string {
  const sent = new Map<string, number>()
  const commands: string[] = []
  const send = (seconds: string, target: string, option: string, value: number, least: number) => {
    const last = sent.get(target)
    // Compared with the value last sent, not the last step, so slow drift still gets through: at
    // 0.02 dB a step, a band is sent every third step.
    if (last !== undefined && Math.abs(last - value) <= least) return
    sent.set(target, value)
    commands.push(`${seconds} ${target} ${option} ${num(value, 3)}`)
  }
  // A stretch of 1000 ms gives 13 steps, from 0 to 960 ms; step 0 sends every value.
  for (const step of times(Math.floor((toMs - fromMs) / EQ_STEP_MS) + 1, i => i * EQ_STEP_MS)) {
    const eq = eqAt(clip, fromMs + step) ?? flatEq()
    const seconds = num(step / 1000, 3)
    for (const [i, { hz }] of bands.entries()) {
      send(seconds, `equalizer@${prefix}b${i}`, 'g', bandGainDb(eq, hz), 0.05)
    }
    send(seconds, `highpass@${prefix}hp`, 'frequency', lowCut(eq), 0.5)
    send(seconds, `lowpass@${prefix}lp`, 'frequency', highCut(eq), 0.5)
    send(seconds, `volume@${prefix}g`, 'volume', gainOf(eq), 0.005)
  }
  return commands.join(';')
}

/**
 * Makes sounds for tests and measures what comes out: a generator such as a tone becomes the
 * address of a WAV file, a recording context collects what is played into it, and the level of one
 * frequency is read from the samples it hands over. All of them rely on the same sample rate.
 */
export const SAMPLE_RATE = 48_000

/** A sound file, written sample by sample. All its channels are alike. */
export function soundUrl(seconds: number, sampleAt: (seconds: number) => number, channels = 1): string {
  const count = channels * Math.round(seconds * SAMPLE_RATE)
  const file = new DataView(new ArrayBuffer(44 + 2 * count))
  const text = (at: number, value: string) =>
    [...value].forEach((letter, i) => file.setUint8(at + i, letter.charCodeAt(0)))
  text(0, 'RIFF')
  file.setUint32(4, 36 + 2 * count, true)
  text(8, 'WAVEfmt ')
  file.setUint32(16, 16, true)
  file.setUint16(20, 1, true)
  file.setUint16(22, channels, true)
  file.setUint32(24, SAMPLE_RATE, true)
  file.setUint32(28, 2 * channels * SAMPLE_RATE, true)
  file.setUint16(32, 2 * channels, true)
  file.setUint16(34, 16, true)
  text(36, 'data')
  file.setUint32(40, 2 * count, true)
  for (let i = 0; i < count; i++) {
    // Channels are interleaved: with two of them, values 6 and 7 both belong to moment 3.
    const seconds = Math.floor(i / channels) / SAMPLE_RATE
    // Samples must stay between -1 and 1, as setInt16 wraps larger ones round instead of clipping
    // them: 1.1 would turn negative.
    file.setInt16(44 + 2 * i, 32_767 * sampleAt(seconds), true)
  }
  return URL.createObjectURL(new Blob([file], { type: 'audio/wav' }))
}

export const tone =
  (hz: number, level = 0.2) =>
  (seconds: number) =>
    level * Math.sin(2 * Math.PI * hz * seconds)

export interface Recorder {
  context: AudioContext
  /** What was heard since the last call. */
  take(): number[]
}

/** An audio context that is recorded on its way to the left one of two speakers. */
export function recordedContext(): Recorder {
  const context = new AudioContext({ sampleRate: SAMPLE_RATE })
  const { destination } = context
  const recorder = context.createScriptProcessor(512, 2, 1)
  let heard: number[] = []
  recorder.onaudioprocess = ({ inputBuffer }) => void heard.push(...inputBuffer.getChannelData(0))
  recorder.connect(destination)
  // Hides the getter of the prototype, so whatever connects to the context's destination reaches
  // the recorder. The real destination has to be read before this.
  Object.defineProperty(context, 'destination', { value: recorder })
  return {
    context,
    take() {
      const taken = heard
      heard = []
      return taken
    },
  }
}

/** The level of one frequency in a recording. */
export function levelOf(samples: readonly number[], hz: number): number {
  let real = 0
  let imaginary = 0
  for (const [i, sample] of samples.entries()) {
    const angle = (2 * Math.PI * hz * i) / SAMPLE_RATE
    real += sample * Math.cos(angle)
    imaginary += sample * Math.sin(angle)
  }
  // Over whole periods a sine of amplitude 0.2 sums to 0.1 per sample, hence the factor 2. An
  // empty recording gives 0.
  return (2 * Math.hypot(real, imaginary)) / Math.max(1, samples.length)
}

export const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

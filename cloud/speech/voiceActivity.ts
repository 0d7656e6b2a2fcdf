import { createSpeechNetwork, judgedSamples } from './speechNetwork'

/** Samples in a hundredth of a second. */
export const frameSamples = 160

export interface HeardSound {
  samples: Int16Array
  /** Of each hundredth of a second, how likely somebody speaks in it (0 to 1). */
  activity: Float32Array
}

/** The `activity` of a sound. */
export function voiceActivity(samples: Int16Array): Float32Array<ArrayBuffer> {
  const listen = createSpeechNetwork()
  const activity = new Float32Array(Math.floor(samples.length / frameSamples))
  for (let from = 0; from < samples.length; from += judgedSamples) {
    const piece = Float32Array.from(samples.subarray(from, from + judgedSamples), sample => sample / 32_768)
    const to = from + judgedSamples
    activity.fill(listen(piece), Math.round(from / frameSamples), Math.round(to / frameSamples))
  }
  return activity
}

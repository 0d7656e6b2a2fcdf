import { createSpeechNetwork, judgedSamples } from './speechNetwork'
import { frameSamples, type Stretch } from './speechStretches'

export interface HeardSound {
  samples: Int16Array
  /** Of each hundredth of a second, how likely somebody speaks in it (0 to 1). */
  activity: Float32Array
}

/** The `activity` of a sound, each of whose recordings is heard as if it were the only one. */
export function voiceActivity(
  samples: Int16Array,
  recordings: readonly Stretch[],
): Float32Array<ArrayBuffer> {
  const network = createSpeechNetwork()
  const activity = new Float32Array(Math.floor(samples.length / frameSamples))
  for (const { from, to } of recordings) {
    network.forget()
    const recording = samples.subarray(from * frameSamples, to * frameSamples)
    for (let at = 0; at < recording.length; at += judgedSamples) {
      const piece = Float32Array.from(recording.subarray(at, at + judgedSamples), sample => sample / 32_768)
      const end = at + judgedSamples
      const likelihood = network.judge(piece)
      activity.fill(likelihood, from + Math.round(at / frameSamples), from + Math.round(end / frameSamples))
    }
  }
  return activity
}

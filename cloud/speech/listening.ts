import { availableParallelism } from 'node:os'
import { inThread } from '../inThread'
import { frameSamples, type Stretch } from './speechStretches'
import { voiceActivity } from './voiceActivity'

/** The engine has to hear this much before it judges well, in frames. */
const runUp = 200
const shortestShare = 3000

/**
 * Finds voices in a sound with several threads, each of which hears a part of it. `recordings` tells where each lies.
 * `program` is what a thread runs; without it everything happens here.
 */
export async function listenForVoices(
  samples: Int16Array<SharedArrayBuffer>,
  recordings: readonly Stretch[],
  program: string | undefined,
  signal: AbortSignal,
): Promise<Float32Array> {
  if (!program) return voiceActivity(samples, recordings)
  const frames = Math.floor(samples.length / frameSamples)
  const threads = Math.max(1, Math.min(availableParallelism(), Math.floor(frames / shortestShare)))
  const share = Math.ceil(frames / threads)
  const activity = new Float32Array(frames)
  await Promise.all(
    Array.from({ length: threads }, async (_, index) => {
      const from = index * share
      const heardFrom = Math.max(0, from - runUp)
      const to = Math.min(frames, from + share)
      const part = {
        samples: samples.subarray(heardFrom * frameSamples, to * frameSamples),
        recordings: recordings
          .filter(recording => recording.to > heardFrom)
          .map(recording => ({
            from: Math.max(0, recording.from - heardFrom),
            to: recording.to - heardFrom,
          })),
      }
      const heard = await inThread<Float32Array>(program, part, signal)
      activity.set(heard.subarray(from - heardFrom), from)
    }),
  )
  return activity
}

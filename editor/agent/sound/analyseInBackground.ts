import { askOnce } from '../../services/askOnce'
import type { MonoSamples } from '../../timeline/media/decodeAudio'
import type { BeatAnalysis } from './beats'

/** Finds the beats while the page goes on. The samples are given away and can't be read afterwards. */
export function analyseInBackground(sound: MonoSamples): Promise<BeatAnalysis> {
  const worker = new Worker(new URL('./beatWorker.ts', import.meta.url), { type: 'module' })
  return askOnce(worker, sound, [sound.samples.buffer])
}

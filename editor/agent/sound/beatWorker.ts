import type { MonoSamples } from '../../timeline/media/decodeAudio'
import { analyseSamples } from './beats'

/** Answers the beats of the one sound that it is sent. */
addEventListener('message', ({ data }: MessageEvent<MonoSamples>) => {
  postMessage(analyseSamples(data.samples, data.sampleRate))
})

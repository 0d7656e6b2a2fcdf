/*
 * Fetches a spoken sample as an object URL and plays it through a single audio element. Each
 * start, stop or release raises `wish`, and a request compares its own number with it after every
 * wait, so one that was overtaken changes nothing on display. The element and its URL are held
 * until the next sample or the end of the scope.
 */
import { onScopeDispose, ref } from 'vue'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { VoiceSampleRequest } from '../../services/videoEditorRecords'

const UNAVAILABLE = "Couldn't play that voice just now — try again in a moment."

/** Speaks how a voice sounds; one sample at a time. */
export function useVoiceSample(orgId: () => string) {
  const isFetching = ref(false)
  const isPlaying = ref(false)
  const error = ref('')
  let audio: HTMLAudioElement | null = null
  /** Rises with each wish, so that an answer to an earlier one stays silent. */
  let wish = 0

  function stopSample(): void {
    wish++
    audio?.pause()
    isPlaying.value = false
    isFetching.value = false
  }

  function releaseSample(): void {
    stopSample()
    // An object URL keeps its data in memory until it is revoked.
    if (audio) URL.revokeObjectURL(audio.src)
    audio = null
  }
  onScopeDispose(releaseSample)

  async function playVoiceSample(request: VoiceSampleRequest): Promise<void> {
    // While a sample plays, a call only stops it, even if it asks for another voice; that one
    // needs a second call.
    if (isPlaying.value) return stopSample()
    if (isFetching.value) return
    releaseSample()
    const mine = ++wish
    const isWanted = () => mine === wish
    isFetching.value = true
    error.value = ''
    try {
      const url = await VideoEditorApi.voiceSample(orgId(), request)
      if (!url) throw new Error('The cloud sent no sample.')
      // This URL never reached `audio`, so `releaseSample` couldn't free it later.
      if (!isWanted()) return URL.revokeObjectURL(url)
      const sample = new Audio(url)
      audio = sample
      sample.onended = () => (isPlaying.value = false)
      sample.onerror = () => {
        if (!isWanted()) return
        isPlaying.value = false
        error.value = "That sample wouldn't play."
      }
      await sample.play()
      if (isWanted()) isPlaying.value = true
    } catch {
      // A sample that can't be played may both fire `onerror` and reject `play()`; the text set
      // first stays. Pausing before playback begins also rejects, but by then the wish is
      // outdated.
      if (isWanted() && !error.value) error.value = UNAVAILABLE
    } finally {
      if (isWanted()) isFetching.value = false
    }
  }

  return { isFetching, isPlaying, error, playVoiceSample, stopSample }
}

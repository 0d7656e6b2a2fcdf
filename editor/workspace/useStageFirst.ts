import { onScopeDispose, ref } from 'vue'
import { isVideoMime } from '../model/media'
import type { CompositionStore } from '../model/store'

const LOOK_EVERY_MS = 40
const PATIENCE_MS = 4000

/**
 * All media shares the browser's few connections. Whatever else wants some waits until the stage shows the first
 * frame of a project that was just opened.
 */
export function useStageFirst(comp: CompositionStore, stage: () => HTMLElement | null) {
  const isStageShown = ref(false)
  let looking: ReturnType<typeof setInterval> | undefined

  const beginsWithVideo = () =>
    comp.composition.clips.some(
      ({ startMs, srcUrl, mimeType, unresolved }) =>
        startMs === 0 && srcUrl && !unresolved && isVideoMime(mimeType),
    )
  const hasFrame = () =>
    [...(stage()?.querySelectorAll('video') ?? [])].some(video => video.readyState >= video.HAVE_CURRENT_DATA)

  function stop(): void {
    clearInterval(looking)
  }
  onScopeDispose(stop)

  return {
    isStageShown,
    /** Resolves once the frame is there, or has taken too long. */
    firstFrame(): Promise<void> {
      stop()
      const untilMs = performance.now() + PATIENCE_MS
      return new Promise(resolve => {
        looking = setInterval(() => {
          const isReady = !beginsWithVideo() || hasFrame()
          if (!isReady && performance.now() < untilMs) return
          stop()
          isStageShown.value = true
          resolve()
        }, LOOK_EVERY_MS)
      })
    },
  }
}

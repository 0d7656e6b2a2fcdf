import { onScopeDispose, ref } from 'vue'
import { stageReady } from '../render/capture/stageReady'

const LOOK_EVERY_MS = 40
const PATIENCE_MS = 4000

/**
 * All media shares the browser's few connections. Whatever else wants some waits until the stage shows the first
 * frame of a project that was just opened.
 */
export function useStageFirst(stage: () => HTMLElement | null) {
  const isStageShown = ref(false)
  let looking: ReturnType<typeof setInterval> | undefined

  function stop(): void {
    clearInterval(looking)
  }
  onScopeDispose(stop)

  return {
    isStageShown,
    forgetStage(): void {
      stop()
      isStageShown.value = false
    },
    /** Resolves once the frame is there, or has taken too long. */
    firstFrame(): Promise<void> {
      stop()
      const untilMs = performance.now() + PATIENCE_MS
      return new Promise(resolve => {
        looking = setInterval(() => {
          const element = stage()
          const isReady = element?.dataset.frameMs !== undefined && stageReady(element)
          if (!isReady && performance.now() < untilMs) return
          stop()
          isStageShown.value = true
          resolve()
        }, LOOK_EVERY_MS)
      })
    },
  }
}

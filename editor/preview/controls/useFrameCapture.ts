import { ref } from 'vue'
import { captureStageBlob } from '../../render/capture/captureStage'
import type { PreviewContext } from '../previewContext'

/** Takes the picture that the stage shows, as large as an export of this frame. */
export function useFrameCapture(
  { comp, playback, stage }: PreviewContext,
  take: (frame: { blob: Blob; atMs: number }) => void,
) {
  const capturing = ref(false)

  async function captureStageFrame(): Promise<void> {
    if (!stage.value || capturing.value) return
    capturing.value = true
    try {
      const { width, height } = comp.composition
      const atMs = playback.playheadMs.value
      const blob = await captureStageBlob(stage.value, { width, height })
      if (blob) take({ blob, atMs })
    } finally {
      capturing.value = false
    }
  }

  return { capturing, captureStageFrame }
}

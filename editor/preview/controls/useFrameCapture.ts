import { ref } from 'vue'
import { captureStageBlob } from '../../render/capture/captureStage'
import { stageReady } from '../../render/capture/stageReady'
import { pause } from '../../services/pause'
import type { PreviewContext } from '../previewContext'

const PATIENCE_MS = 10_000

/** Takes the picture that the stage shows, as large as an export of this frame. */
export function useFrameCapture(
  { comp, playback, stage }: PreviewContext,
  take: (frame: { blob: Blob; atMs: number }) => void,
) {
  const capturing = ref(false)

  async function captureStageFrame(): Promise<void> {
    const element = stage.value
    if (!element || capturing.value) return
    capturing.value = true
    playback.pause() // or the frame would be gone by the time that it is sharp
    try {
      await shown(element)
      const { width, height } = comp.composition
      const atMs = playback.playheadMs.value
      const blob = await captureStageBlob(element, { width, height })
      if (blob) take({ blob, atMs })
    } finally {
      capturing.value = false
    }
  }

  return { capturing, captureStageFrame }
}

/** Waits for what has just come on the stage: a photo is blurred at first. */
async function shown(stage: HTMLElement): Promise<void> {
  const waitUntil = performance.now() + PATIENCE_MS
  while (!stageReady(stage) && performance.now() < waitUntil) await pause(30)
}

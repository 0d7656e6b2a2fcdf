import { pause } from '../../services/pause'
import { captureStage } from './captureStage'

const LOOK_AGAIN_MS = 30

/** Waits until the stage shows a time, and draws it then. Null when it never did. */
export async function repaintStage(
  stage: HTMLElement,
  atMs: number,
  size: { width: number; height: number },
  patienceMs: number,
): Promise<HTMLCanvasElement | null> {
  await displayFrame() // then what is new on the stage has begun to load
  await displayFrame()
  const deadline = Date.now() + patienceMs
  while (Date.now() <= deadline) {
    const canvas = captureStage(stage, { ...size, atMs })
    if (canvas) return canvas
    await pause(LOOK_AGAIN_MS)
  }
  return null
}

/** Hidden windows draw no frames: then a moment has to do. */
export const displayFrame = () =>
  Promise.race([new Promise(resolve => requestAnimationFrame(resolve)), pause(100)])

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
  const deadline = Date.now() + patienceMs
  await stageRenewed(stage, patienceMs)
  while (Date.now() <= deadline) {
    const canvas = captureStage(stage, { ...size, atMs })
    if (canvas) return canvas
    await pause(LOOK_AGAIN_MS)
  }
  return null
}

const OLD_FRAME = 'old'
const RENEWAL_LOOK_MS = 8

/**
 * Waits until the stage shows the last edits. While nobody touches anything it is composed only a few times a second,
 * and each time writes down anew which frame it shows.
 */
export async function stageRenewed(stage: HTMLElement, patienceMs: number): Promise<void> {
  const deadline = Date.now() + patienceMs
  if (stage.dataset.frameMs !== undefined) stage.dataset.frameMs = OLD_FRAME
  while (stage.dataset.frameMs === OLD_FRAME && Date.now() <= deadline) await pause(RENEWAL_LOOK_MS)
  await displayFrame() // then what is new on the stage has begun to load
  await displayFrame()
  await Promise.race([stage.ownerDocument.fonts.ready, pause(patienceMs)]) // or words come in the wrong letters
  await displayFrame() // by then lines are broken anew, for letters of other widths
}

/** Hidden windows draw no frames: then a moment has to do. */
export const displayFrame = () =>
  Promise.race([new Promise(resolve => requestAnimationFrame(resolve)), pause(100)])

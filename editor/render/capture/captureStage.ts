import { pause } from '../../services/pause'
import { paintLayer } from './paintLayer'
import { paintTitle } from './paintTitle'
import { stageLook } from './stageBoxes'
import { stageReady } from './stageReady'
import { drawWriting } from './stageText'

export interface StageCaptureOptions {
  width: number
  height: number
  /** The time that the stage must be showing. */
  atMs?: number
}

/**
 * Draws what the stage shows on a canvas of any size. Null when there is nothing yet: the wanted frame has not come,
 * or a picture that it needs still loads; ask again then.
 */
export function captureStage(stage: HTMLElement, options: StageCaptureOptions): HTMLCanvasElement | null {
  const { width, height, atMs } = options
  if (atMs !== undefined && !stageReady(stage, atMs)) return null
  const frame = stage.getBoundingClientRect()
  if (frame.width === 0 || frame.height === 0) return null

  const canvas = stage.ownerDocument.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width))
  canvas.height = Math.max(1, Math.round(height))
  const context = canvas.getContext('2d')
  if (!context) return null
  context.fillStyle = opaqueOr(getComputedStyle(stage).backgroundColor, '#000')
  context.fillRect(0, 0, canvas.width, canvas.height)

  const scale = canvas.width / frame.width
  const painting = { stage, scale, hasDrawn: false, isIncomplete: false }
  for (const box of stage.querySelectorAll<HTMLElement>('.epv-layerbox')) paintLayer(context, box, painting)
  if (painting.isIncomplete) return null

  let { hasDrawn } = painting
  for (const element of stage.querySelectorAll('*')) {
    const title = element.closest<HTMLElement>('.epv-inkbox')
    if (title && title !== element) continue
    const look = stageLook(element, stage, scale)
    if (!look) continue
    context.save()
    context.globalAlpha = look.opacity
    context.filter = (!title && look.filter) || 'none'
    context.globalCompositeOperation = look.blend
    context.translate(look.origin.x, look.origin.y)
    context.rotate(look.turn)
    const drawn = title ? paintTitle(context, title, stage, look) : drawWriting(context, element, look)
    context.restore()
    if (drawn === 'later') return null
    hasDrawn ||= drawn
  }
  return hasDrawn || atMs !== undefined ? canvas : null
}

/** Pictures inside effects load within a few frames, or never. */
const MOST_TRIES = 30

export async function captureStageBlob(
  stage: HTMLElement,
  options: StageCaptureOptions,
): Promise<Blob | null> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const canvas = captureStage(stage, options)
    if (canvas) return new Promise(resolve => canvas.toBlob(resolve, 'image/png'))
    await pause(30)
  }
  return null
}

const opaqueOr = (color: string, standard: string) =>
  !color || color === 'transparent' || color === 'rgba(0, 0, 0, 0)' ? standard : color

import { noiseImage } from '../drawing/noiseField'
import { parseStageFx, type StageFxState } from '../drawing/stageFx'
import { applyTextFxCanvas } from './applyTextFxCanvas'
import { lineageOf, stageLook, type StageBox, type StageLook } from './stageBoxes'
import { stageReady } from './stageReady'
import { drawStageText } from './stageText'

export interface StageCaptureOptions {
  width: number
  height: number
  /** The time that the stage must be showing. */
  atMs?: number
}

/** Layers of plain colour. */
const FILLED = ['epv-pill', 'epv-veil', 'epv-flashveil']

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

  let hasDrawn = false
  for (const element of stage.querySelectorAll('*')) {
    const look = stageLook(element, stage, canvas.width / frame.width)
    if (!look) continue
    context.save()
    context.globalAlpha = look.opacity
    context.filter = look.filter || 'none'
    context.globalCompositeOperation = look.blend
    context.translate(look.origin.x, look.origin.y)
    context.rotate(look.turn)
    const drawn = drawElement(context, element, stage, look)
    context.restore()
    if (drawn === 'later') return null
    hasDrawn ||= drawn
  }
  return hasDrawn || atMs !== undefined ? canvas : null
}

export async function captureStageBlob(
  stage: HTMLElement,
  options: StageCaptureOptions,
): Promise<Blob | null> {
  const canvas = captureStage(stage, options)
  return canvas && new Promise(resolve => canvas.toBlob(resolve, 'image/png'))
}

const opaqueOr = (color: string, standard: string) =>
  !color || color === 'transparent' || color === 'rgba(0, 0, 0, 0)' ? standard : color

function drawElement(
  context: CanvasRenderingContext2D,
  element: Element,
  stage: HTMLElement,
  look: StageLook,
): boolean | 'later' {
  const { box, style } = look
  if (element instanceof HTMLVideoElement) {
    const { videoWidth: w, videoHeight: h, readyState } = element
    return readyState >= 2 && w > 0 && drawFitted(context, element, { w, h }, stage, look)
  }
  if (element instanceof HTMLImageElement) {
    const { naturalWidth: w, naturalHeight: h, complete } = element
    return complete && w > 0 && drawFitted(context, element, { w, h }, stage, look)
  }
  if (element instanceof HTMLCanvasElement) {
    if (element.width === 0 || element.height === 0) return false
    context.drawImage(element, box.x, box.y, box.w, box.h)
    return true
  }
  if (element.classList.contains('epv-maskbox')) return drawBorder(context, look)
  if (FILLED.some(name => element.classList.contains(name))) return fillBox(context, look)
  if (!isTextLeaf(element)) return false
  fillBox(context, look)
  const inkBox = element.closest('.epv-inkbox')
  const fx = parseStageFx(inkBox?.getAttribute('data-fx'))
  if (!fx || !inkBox) {
    drawStageText(context, element, style, box, look.pixelScale)
    return true
  }
  return drawWithEffects(context, element, inkBox, stage, look, fx)
}

function isTextLeaf(element: Element): boolean {
  const isText = ({ nodeType }: Node) => nodeType === Node.TEXT_NODE || nodeType === Node.COMMENT_NODE
  return Boolean(element.textContent?.trim()) && [...element.childNodes].every(isText)
}

const lengthOf = (text: string) => parseFloat(text) || 0

/** Corners as the browser rounds them, at most to half of the shorter side. */
function radiusOf({ style, box, pixelScale }: StageLook): number {
  const { borderTopLeftRadius: radius } = style
  const side = Math.min(box.w, box.h)
  const px = radius.endsWith('%') ? (lengthOf(radius) / 100) * side : lengthOf(radius) * pixelScale
  return Math.min(px, side / 2)
}

function fillBox(context: CanvasRenderingContext2D, look: StageLook): boolean {
  const color = opaqueOr(look.style.backgroundColor, '')
  if (!color) return false
  const { x, y, w, h } = look.box
  context.fillStyle = color
  context.beginPath()
  context.roundRect(x, y, w, h, radiusOf(look))
  context.fill()
  return true
}

function drawBorder(context: CanvasRenderingContext2D, look: StageLook): boolean {
  const width = lengthOf(look.style.borderTopWidth) * look.pixelScale
  if (width <= 0) return false
  const { x, y, w, h } = look.box
  context.lineWidth = width
  context.strokeStyle = look.style.borderTopColor
  context.beginPath()
  context.roundRect(
    x + width / 2,
    y + width / 2,
    w - width,
    h - width,
    Math.max(0, radiusOf(look) - width / 2),
  )
  context.stroke()
  return true
}

/** Main media lie whole in their box; others fill it, cut to the shape of their frame. */
function drawFitted(
  context: CanvasRenderingContext2D,
  picture: HTMLVideoElement | HTMLImageElement,
  size: { w: number; h: number },
  stage: HTMLElement,
  look: StageLook,
): boolean {
  const { x, y, w, h } = look.box
  const fitsInside = picture.classList.contains('epv-media--fit')
  const scale = (fitsInside ? Math.min : Math.max)(w / size.w, h / size.h)
  const drawn = { w: size.w * scale, h: size.h * scale }
  if (!fitsInside) {
    const mask = lineageOf(picture, stage).find(ancestor => ancestor.classList.contains('epv-maskbox'))
    const style = mask && getComputedStyle(mask)
    const border = style ? lengthOf(style.borderTopWidth) * look.pixelScale : 0
    const outer = style
      ? radiusOf({ ...look, style, box: { x, y, w: w + 2 * border, h: h + 2 * border } })
      : 0
    context.beginPath()
    context.roundRect(x, y, w, h, Math.max(0, outer - border))
    context.clip()
  }
  context.drawImage(picture, x + (w - drawn.w) / 2, y + (h - drawn.h) / 2, drawn.w, drawn.h)
  return true
}

/** The stage shows running effects with filters that no canvas can read, so they are made anew. */
function drawWithEffects(
  context: CanvasRenderingContext2D,
  element: Element,
  inkBox: Element,
  stage: HTMLElement,
  look: StageLook,
  { states, compW, compH }: StageFxState,
): boolean | 'later' {
  const crumbles = states.some(
    ({ type, level }) => ['dissolve', 'smoke'].includes(type) && 1 - level > 0.0005,
  )
  if (crumbles && !noiseImage(compW, compH)) return 'later'
  const { canvas: output } = context
  const ink = stageLook(inkBox, stage, output.width / stage.getBoundingClientRect().width)
  if (!ink) return false

  const canvas = stage.ownerDocument.createElement('canvas')
  canvas.width = Math.max(1, Math.round(ink.box.w))
  canvas.height = Math.max(1, Math.round(ink.box.h))
  const paper = canvas.getContext('2d')
  if (!paper) return false
  const box: StageBox = { ...look.box, x: (ink.box.w - look.box.w) / 2, y: (ink.box.h - look.box.h) / 2 }
  drawStageText(paper, element, look.style, box, look.pixelScale)
  const place = {
    x: ink.origin.x + ink.box.x,
    y: ink.origin.y + ink.box.y,
    w: canvas.width,
    h: canvas.height,
  }
  const frame = { canvasW: output.width, canvasH: output.height, compW, compH }
  const changed = applyTextFxCanvas(canvas, states, { ...place, ...frame })
  context.drawImage(changed.canvas, ink.box.x + changed.dx, ink.box.y + changed.dy)
  return true
}

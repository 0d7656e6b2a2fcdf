/*
 * Draws the writing of an ink box on a sheet of its own, passes that sheet through the CSS filter
 * and the running effects, and lays the result on the caller's context. It answers 'later' when
 * the noise or the filter can't be had yet, and false when no writing was found. Both answers come
 * before the caller's context is touched, so the caller can simply try again.
 */
import { noiseImage } from '../drawing/noiseField'
import { parseStageFx } from '../drawing/stageFx'
import { applyTextFxCanvas } from './applyTextFxCanvas'
import { captureFilter } from './captureFilters'
import { paperOf } from './paper'
import { stageLook, type StageLook } from './stageBoxes'
import { drawWriting } from './stageText'

/**
 * Works for both kinds of look: an upright one has its origin at zero, a turned one has its box
 * centred on the origin.
 */
const centreOf = ({ origin, box }: StageLook) => ({
  x: origin.x + box.x + box.w / 2,
  y: origin.y + box.y + box.h / 2,
})

/**
 * Draws a title on a canvas that already has its place, turn and opacity. Letters and what lies under them are one
 * picture first, since shadows, glows and running effects are those of the whole.
 */
export function paintTitle(
  context: CanvasRenderingContext2D,
  inkBox: HTMLElement,
  stage: HTMLElement,
  look: StageLook,
): boolean | 'later' {
  const { box, style, origin, turn, pixelScale } = look
  const fx = parseStageFx(inkBox.dataset.fx)
  // A level within 0.0005 of 1 counts as whole, so such a title doesn't wait for the noise.
  const crumbles = fx?.states.some(
    ({ type, level }) => ['dissolve', 'smoke'].includes(type) && 1 - level > 0.0005,
  )
  if (fx && crumbles && !noiseImage(fx.compW, fx.compH)) return 'later'
  const filter = captureFilter(stage, style.filter, pixelScale)
  if (filter === null) return 'later'

  // Effects are measured by the size of the ink box, which has the room for them.
  const room = fx ? 0 : parseFloat(style.fontSize) * pixelScale
  // Rounded outwards, so the sheet never cuts the box: an edge at 10.4 with room of 20 starts at
  // -10.
  const corner = { x: Math.floor(box.x - room), y: Math.floor(box.y - room) }
  const end = { x: Math.ceil(box.x + box.w + room), y: Math.ceil(box.y + box.h + room) }
  const sheet = () => paperOf(stage.ownerDocument, end.x - corner.x, end.y - corner.y)
  let { canvas, context: paper } = sheet()

  const pictureScale = context.canvas.width / stage.getBoundingClientRect().width
  const middle = centreOf(look)
  let hasDrawn = false
  for (const element of inkBox.querySelectorAll('*')) {
    const part = stageLook(element, stage, pictureScale)
    if (!part) continue
    const centre = centreOf(part)
    // The caller's context is turned already, so the way between the centres is turned back here.
    // With a quarter turn, a part 50 pixels below the middle on the page goes 50 pixels to the
    // right of it on the sheet.
    const away = new DOMPoint(centre.x - middle.x, centre.y - middle.y).matrixTransform(
      new DOMMatrix().rotate((-turn * 180) / Math.PI),
    )
    const { w, h } = part.box
    const place = {
      x: box.x + (box.w - w) / 2 + away.x - corner.x,
      y: box.y + (box.h - h) / 2 + away.y - corner.y,
    }
    paper.save()
    // The context carries the title's opacity already, and that of a part includes it: 0.25 within
    // 0.5 is drawn at 0.5.
    paper.globalAlpha = part.opacity / look.opacity
    if (drawWriting(paper, element, { ...part, box: { ...place, w, h } })) hasDrawn = true
    paper.restore()
  }
  if (!hasDrawn) return false

  if (filter) {
    const plain = canvas
    ;({ canvas, context: paper } = sheet())
    paper.filter = filter
    paper.drawImage(plain, 0, 0)
  }
  const { width: canvasW, height: canvasH } = context.canvas
  const changed = applyTextFxCanvas(canvas, fx?.states ?? [], {
    x: origin.x + corner.x,
    y: origin.y + corner.y,
    w: canvas.width,
    h: canvas.height,
    canvasW,
    canvasH,
    compW: fx?.compW ?? 0,
    compH: fx?.compH ?? 0,
  })
  context.drawImage(changed.canvas, corner.x + changed.dx, corner.y + changed.dy)
  return true
}

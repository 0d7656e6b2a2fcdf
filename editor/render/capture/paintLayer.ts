import { noiseImage } from '../drawing/noiseField'
import { parseStageFx } from '../drawing/stageFx'
import { applyTextFxCanvas } from './applyTextFxCanvas'
import { captureFilter } from './captureFilters'
import { paperOf } from './paper'
import { blendOf, LEAST_OPACITY, lengthOf } from './stageBoxes'

/** A layer of the stage on its way to a picture. */
interface Painting {
  stage: HTMLElement
  /** Pixels of the picture for one of the stage. */
  scale: number
  hasDrawn: boolean
  /** Some picture that is needed still loads. */
  isIncomplete: boolean
}

interface Size {
  w: number
  h: number
}

/** What is seen of a layer. Cards that stand in for a picture are no part of it, nor are handles. */
const PAINTED = ['fxbox', 'maskbox', 'role', 'shot', 'media', 'atmos', 'veil', 'flashveil']
  .map(name => `.epv-${name}`)
  .concat('canvas.esc')
  .join()

/** These are pictures of their own first: what is blended within them leaves alone what lies behind. */
const ISOLATED = ['epv-maskbox', 'epv-role']

/** Draws a layer box as the page shows it: element by element, each with its filter, its mask and its outline. */
export function paintLayer(context: CanvasRenderingContext2D, box: HTMLElement, painting: Painting): void {
  context.save()
  context.scale(painting.scale, painting.scale)
  paint(context, box, painting)
  context.restore()
}

function paint(context: CanvasRenderingContext2D, element: HTMLElement, painting: Painting): void {
  const style = getComputedStyle(element)
  const opacity = Number(style.opacity)
  if (style.display === 'none' || style.visibility === 'hidden' || opacity <= LEAST_OPACITY) return
  const size = { w: lengthOf(style.width), h: lengthOf(style.height) }
  if (size.w <= 0 || size.h <= 0) return

  context.save()
  context.translate(lengthOf(style.left) + size.w / 2, lengthOf(style.top) + size.h / 2)
  if (style.transform !== 'none') {
    const { a, b, c, d, e, f } = new DOMMatrix(style.transform)
    context.transform(a, b, c, d, e, f)
  }
  context.translate(-size.w / 2, -size.h / 2)
  const isAlone =
    opacity < 1 || style.filter !== 'none' || ISOLATED.some(name => element.classList.contains(name))
  if (isAlone) paintAlone(context, element, style, size, painting)
  else paintContent(context, element, style, size, painting)
  context.restore()
}

/** Paints an element on a sheet of its own, and lays that down as a whole. */
function paintAlone(
  context: CanvasRenderingContext2D,
  element: HTMLElement,
  style: CSSStyleDeclaration,
  size: Size,
  painting: Painting,
) {
  const { scale, stage } = painting
  // Shadows and glows of a frame lie outside of it.
  const hasShadow = element.querySelector(':scope > .epv-maskbox, :scope > .epv-fxbox') !== null
  const room = hasShadow ? stage.clientHeight / 3 : 0
  const sheet = () => paperOf(element.ownerDocument, (size.w + 2 * room) * scale, (size.h + 2 * room) * scale)
  let { canvas, context: paper } = sheet()
  paper.scale(scale, scale)
  paper.translate(room, room)
  paintContent(paper, element, style, size, painting)

  const filter = captureFilter(stage, style.filter, scale)
  if (filter === null) painting.isIncomplete = true
  else if (filter) {
    const plain = canvas
    ;({ canvas, context: paper } = sheet())
    paper.filter = filter
    paper.drawImage(plain, 0, 0)
    paper.filter = 'none'
    paper.scale(scale, scale)
    paper.translate(room, room)
  }
  cutOut(paper, style, size)
  context.globalAlpha = Number(style.opacity)
  context.globalCompositeOperation = blendOf(style)
  context.drawImage(canvas, -room, -room, size.w + 2 * room, size.h + 2 * room)
}

/** Leaves of a picture what a transition shows: a part from the edge, a circle or a sector. */
function cutOut(paper: CanvasRenderingContext2D, { clipPath, maskImage }: CSSStyleDeclaration, size: Size) {
  const { w, h } = size
  const shape = new Path2D()
  if (clipPath.startsWith('inset(')) {
    const sides = clipPath.slice(6).split(' ').map(lengthOf)
    const [top = 0, right = top, bottom = top, left = right] = sides.map(percent => percent / 100)
    shape.rect(left * w, top * h, (1 - left - right) * w, (1 - top - bottom) * h)
  } else if (maskImage.startsWith('radial-gradient(')) {
    const percent = lengthOf(maskImage.match(/[\d.]+%/g)?.at(-1) ?? '')
    shape.arc(w / 2, h / 2, (percent / 100) * Math.hypot(w / 2, h / 2), 0, 2 * Math.PI)
  } else if (maskImage.startsWith('conic-gradient(')) {
    const degrees = lengthOf(maskImage.match(/[\d.]+deg/g)?.at(-1) ?? '')
    shape.moveTo(w / 2, h / 2)
    shape.arc(w / 2, h / 2, w + h, -Math.PI / 2, ((degrees - 90) / 180) * Math.PI)
  } else return
  paper.globalCompositeOperation = 'destination-in'
  paper.fill(shape)
}

function paintContent(
  context: CanvasRenderingContext2D,
  element: HTMLElement,
  style: CSSStyleDeclaration,
  { w, h }: Size,
  painting: Painting,
) {
  const border = lengthOf(style.borderTopWidth)
  const { borderTopLeftRadius: corner } = style
  const radius = corner.endsWith('%') ? (lengthOf(corner) / 100) * Math.min(w, h) : lengthOf(corner)
  const outline = (inset: number) => {
    context.beginPath()
    context.roundRect(inset, inset, w - 2 * inset, h - 2 * inset, Math.max(0, radius - inset))
  }
  context.save()
  outline(0)
  context.fillStyle = style.backgroundColor
  context.fill()
  if (border > 0) {
    outline(border / 2)
    context.lineWidth = border
    context.strokeStyle = style.borderTopColor
    context.stroke()
  }
  if (style.overflow !== 'visible' && !(element instanceof HTMLCanvasElement)) {
    outline(border)
    context.clip()
  }
  if (element instanceof HTMLCanvasElement) paintCanvas(context, element, style, { w, h }, painting)
  else if (element instanceof HTMLVideoElement || element instanceof HTMLImageElement) {
    if (paintMedium(context, element, { w, h })) painting.hasDrawn = true
  }
  context.translate(border, border)
  const depth = (child: HTMLElement) => lengthOf(getComputedStyle(child).zIndex)
  const children = [...element.children].filter(
    (child): child is HTMLElement => child instanceof HTMLElement && child.matches(PAINTED),
  )
  for (const child of children.sort((a, b) => depth(a) - depth(b))) paint(context, child, painting)
  context.restore()
}

/** Main media lie whole in their box; others fill it. Answers false, and paints nothing, while there is no picture. */
export function paintMedium(
  context: CanvasRenderingContext2D,
  medium: HTMLVideoElement | HTMLImageElement,
  { w, h }: Size,
): boolean {
  const isVideo = medium instanceof HTMLVideoElement
  const isReady = isVideo ? medium.readyState >= medium.HAVE_CURRENT_DATA : medium.complete
  const size = isVideo
    ? { w: medium.videoWidth, h: medium.videoHeight }
    : { w: medium.naturalWidth, h: medium.naturalHeight }
  if (!isReady || size.w === 0) return false
  const fitsInside = medium.classList.contains('epv-media--fit')
  const fit = (fitsInside ? Math.min : Math.max)(w / size.w, h / size.h)
  const drawn = { w: size.w * fit, h: size.h * fit }
  context.beginPath()
  context.rect(0, 0, w, h)
  context.clip()
  context.drawImage(medium, (w - drawn.w) / 2, (h - drawn.h) / 2, drawn.w, drawn.h)
  return true
}

/** A shape, whose running effects are made anew as those of titles are, or weather. */
function paintCanvas(
  context: CanvasRenderingContext2D,
  canvas: HTMLCanvasElement,
  style: CSSStyleDeclaration,
  { w, h }: Size,
  painting: Painting,
) {
  if (canvas.width === 0 || canvas.height === 0) return
  painting.hasDrawn = true
  const fx = parseStageFx(canvas.dataset.fx)
  if (!fx) {
    context.globalCompositeOperation = blendOf(style)
    context.drawImage(canvas, 0, 0, w, h)
    return
  }
  const { scale, stage } = painting
  const { states, compW, compH } = fx
  if (!noiseImage(compW, compH)) painting.isIncomplete = true
  const copy = canvas.ownerDocument.createElement('canvas')
  Object.assign(copy, { width: Math.round(w * scale), height: Math.round(h * scale) })
  copy.getContext('2d')?.drawImage(canvas, 0, 0, copy.width, copy.height)
  const [frame, box] = [stage.getBoundingClientRect(), canvas.getBoundingClientRect()]
  const changed = applyTextFxCanvas(copy, states, {
    x: (box.left + box.width / 2 - frame.left - w / 2) * scale,
    y: (box.top + box.height / 2 - frame.top - h / 2) * scale,
    w: copy.width,
    h: copy.height,
    canvasW: frame.width * scale,
    canvasH: frame.height * scale,
    compW,
    compH,
  })
  const { width, height } = changed.canvas
  context.drawImage(changed.canvas, changed.dx / scale, changed.dy / scale, width / scale, height / scale)
}

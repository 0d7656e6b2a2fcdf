/*
 * Draws the writing of single page elements on a canvas, from their computed style and the box
 * that was worked out for them. The background goes down first and the text over it. Boxes are in
 * pixels of the picture while styles are in pixels of the page, so lengths taken from a style are
 * multiplied by the scale. Elements that contain other elements get no text drawn, so a caller can
 * walk a whole tree without writing words twice.
 */
import { canvasGradient } from '../drawing/canvasGradient'
import { baselineOf } from '../drawing/letters'
import type { Gradient } from '../../model/types'
import { lengthOf, type StageBox, type StageLook } from './stageBoxes'

function gradientOf(element: Element): Gradient | null {
  try {
    // A missing attribute parses as null, the same answer as for a broken one.
    return JSON.parse(element.getAttribute('data-gradient') ?? 'null')
  } catch {
    return null // the plain colour will do
  }
}

/** As the browser reports it: the colour first, then the lengths. */
function setShadow(context: CanvasRenderingContext2D, textShadow: string, scale: number) {
  // Only a single shadow matches; with none, the context keeps the shadow it has.
  const [, color, x = '0', y = '0', blur = '0'] =
    /^(rgba?\([^)]*\)) (\S+)px (\S+)px (\S+)px$/.exec(textShadow) ?? []
  if (!color) return
  context.shadowColor = color
  // Canvas shadows ignore the transform of the context, so the scale is applied by hand.
  context.shadowOffsetX = Number(x) * scale
  context.shadowOffsetY = Number(y) * scale
  context.shadowBlur = Number(blur) * scale
}

/** Writes the text of an element into its box. */
function drawText(
  context: CanvasRenderingContext2D,
  element: Element,
  style: CSSStyleDeclaration,
  outer: StageBox,
  scale: number,
): void {
  // Left and top padding are taken for the opposite sides as well.
  const [roomX, roomY] = [lengthOf(style.paddingLeft) * scale, lengthOf(style.paddingTop) * scale]
  const [x, y, w, h] = [outer.x + roomX, outer.y + roomY, outer.w - 2 * roomX, outer.h - 2 * roomY]
  const { fontStyle, fontWeight, fontSize, fontFamily, color, textAlign, textShadow } = style
  context.font = `${fontStyle} ${fontWeight} ${(lengthOf(fontSize) || 16) * scale}px ${fontFamily}`
  const gradient = gradientOf(element)
  context.fillStyle = gradient ? canvasGradient(context, gradient, x, y, w, h) : color
  setShadow(context, textShadow, scale)
  const isAtSide = textAlign === 'left' || textAlign === 'right'
  context.textAlign = isAtSide ? textAlign : 'center'
  const left = textAlign === 'left' ? x : textAlign === 'right' ? x + w : x + w / 2
  const lines = (element.textContent ?? '').trim().split('\n')
  for (const [i, line] of lines.entries()) {
    // Each line is set around the middle of an equal share of the height: two lines in a box 100
    // high lie at 25 and 75.
    context.fillText(line, left, baselineOf(context, y + ((i + 0.5) * h) / lines.length))
  }
}

function isTextLeaf(element: Element): boolean {
  // Comment nodes show nothing and aren't part of textContent, so they don't keep an element from
  // being a leaf.
  const isText = ({ nodeType }: Node) => nodeType === Node.TEXT_NODE || nodeType === Node.COMMENT_NODE
  return Boolean(element.textContent?.trim()) && [...element.childNodes].every(isText)
}

/** Corners as the browser rounds them, at most to half of the shorter side. */
function radiusOf({ style, box, pixelScale }: StageLook): number {
  const { borderTopLeftRadius: radius } = style
  const side = Math.min(box.w, box.h)
  // The box is in picture pixels already, so only a radius in pixels needs the scale. For a box of
  // 200 by 40, 50% gives 20, and a huge pixel value is cut to 20 too.
  const px = radius.endsWith('%') ? (lengthOf(radius) / 100) * side : lengthOf(radius) * pixelScale
  return Math.min(px, side / 2)
}

function fillBox(context: CanvasRenderingContext2D, look: StageLook): boolean {
  const { backgroundColor: color } = look.style
  // Answering false here lets a label without a colour count as nothing drawn.
  if (color === 'transparent' || color === 'rgba(0, 0, 0, 0)') return false
  const { x, y, w, h } = look.box
  context.fillStyle = color
  context.beginPath()
  context.roundRect(x, y, w, h, radiusOf(look))
  context.fill()
  return true
}

/** Draws an element if it is text or the label under one; answers whether there was anything to draw. */
export function drawWriting(context: CanvasRenderingContext2D, element: Element, look: StageLook): boolean {
  const isText = isTextLeaf(element)
  if (!isText && !element.classList.contains('epv-pill')) return false
  const isFilled = fillBox(context, look)
  if (isText) drawText(context, element, look.style, look.box, look.pixelScale)
  return isText || isFilled
}

import { canvasGradient } from '../drawing/canvasGradient'
import { baselineOf } from '../pictures/drawTextPatch'
import type { Gradient } from '../../model/types'
import type { StageBox } from './stageBoxes'

function gradientOf(element: Element): Gradient | null {
  try {
    return JSON.parse(element.getAttribute('data-gradient') ?? 'null')
  } catch {
    return null // the plain colour will do
  }
}

/** As the browser reports it: the colour first, then the lengths. */
function setShadow(context: CanvasRenderingContext2D, textShadow: string, scale: number) {
  const [, color, x = '0', y = '0', blur = '0'] =
    /^(rgba?\([^)]*\)) (\S+)px (\S+)px (\S+)px$/.exec(textShadow) ?? []
  if (!color) return
  context.shadowColor = color
  context.shadowOffsetX = Number(x) * scale
  context.shadowOffsetY = Number(y) * scale
  context.shadowBlur = Number(blur) * scale
}

/** Writes the text of an element into its box. */
export function drawStageText(
  context: CanvasRenderingContext2D,
  element: Element,
  style: CSSStyleDeclaration,
  { x, y, w, h }: StageBox,
  scale: number,
): void {
  const { fontStyle, fontWeight, fontSize, fontFamily, color, textAlign, textShadow } = style
  context.font = `${fontStyle} ${fontWeight} ${(parseFloat(fontSize) || 16) * scale}px ${fontFamily}`
  const gradient = gradientOf(element)
  context.fillStyle = gradient ? canvasGradient(context, gradient, x, y, w, h) : color
  setShadow(context, textShadow, scale)
  const isAtSide = textAlign === 'left' || textAlign === 'right'
  context.textAlign = isAtSide ? textAlign : 'center'
  const left = textAlign === 'left' ? x : textAlign === 'right' ? x + w : x + w / 2
  const lines = (element.textContent ?? '').trim().split('\n')
  for (const [i, line] of lines.entries()) {
    context.fillText(line, left, baselineOf(context, y + ((i + 0.5) * h) / lines.length))
  }
}

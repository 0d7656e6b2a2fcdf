import { hasLayerEffects } from '../../model/look/layerEffects'
import { clamp } from '../../model/numbers'
import type { Gradient, LayerEffects, ShapeKind, ShapeStyle } from '../../model/types'
import { applyEffectsFilter } from './canvasFilters'
import { canvasGradient } from './canvasGradient'
import { effectsMargin } from './effectsFilter'
import { shapeOutline } from './shapeOutline'

interface ShapeDrawing {
  kind: ShapeKind
  shape: Omit<ShapeStyle, 'widthPct' | 'heightPct'>
  gradient?: Gradient | null
  effects?: LayerEffects | null
}

const strokeOf = ({ strokeColor, strokeWidthPct }: ShapeDrawing['shape'], unitPx: number) =>
  strokeColor ? Math.max(0, strokeWidthPct) * unitPx : 0

/** The room that the stroke and the effects of a shape need around its box. */
export const shapeMargin = ({ shape, effects }: ShapeDrawing, unitPx: number) =>
  Math.ceil(Math.max(effectsMargin(effects, unitPx), strokeOf(shape, unitPx) / 2 + 1))

/**
 * Draws a shape, for the stage and for the export alike. Its box begins at (`margin`, `margin`); around it is
 * room for the stroke and the effects. `unitPx` is one percent of the picture height.
 */
export function drawShapeCanvas(
  page: Document,
  drawing: ShapeDrawing,
  width: number,
  height: number,
  unitPx: number,
  filterId: string,
): { canvas: HTMLCanvasElement; margin: number } {
  const { kind, shape, gradient, effects } = drawing
  const strokeWidth = strokeOf(shape, unitPx)
  const margin = shapeMargin(drawing, unitPx)
  const canvas = page.createElement('canvas')
  canvas.width = Math.max(1, Math.ceil(width + 2 * margin))
  canvas.height = Math.max(1, Math.ceil(height + 2 * margin))

  const context = canvas.getContext('2d')
  if (!context) return { canvas, margin }
  const radius = (Math.min(width, height) * clamp(shape.radiusPct, 0, 50)) / 100
  shapeOutline(context, kind, margin, margin, width, height, radius)
  const fill = gradient ? canvasGradient(context, gradient, margin, margin, width, height) : shape.fill
  if (fill) {
    context.fillStyle = fill
    context.fill()
  }
  if (strokeWidth > 0 && shape.strokeColor) {
    context.lineWidth = strokeWidth
    context.strokeStyle = shape.strokeColor
    context.lineJoin = 'round'
    context.stroke()
  }
  if (!hasLayerEffects(effects)) return { canvas, margin }
  return { canvas: applyEffectsFilter(page, canvas, effects, unitPx, filterId), margin }
}

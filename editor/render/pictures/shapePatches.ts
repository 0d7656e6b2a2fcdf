import { fillAt } from '../../model/look/fill'
import { layerEffectsAt } from '../../model/look/layerEffects'
import { shapeStyleAt } from '../../model/look/shapeStyle'
import { transformAt } from '../../model/motion/transform'
import type { ClipShape, EditorClip } from '../../model/types'
import { drawShapeCanvas } from '../drawing/shapeCanvas'
import { patchOf, RASTER_FILTER_ID, type DrawnPatch } from './drawnPicture'
import { segmentByLook, type LookSlice } from './segmentByLook'

/** The pictures of a shape: one, or one for each look that its keyframes give it. */
export function shapePatches(clip: EditorClip, width: number, height: number): DrawnPatch[] {
  const { shape, startMs, durationMs } = clip
  if (!shape) return []
  const slices = isAnimated(clip)
    ? segmentByLook(clip, localMs => lookKey(clip, localMs))
    : [{ startMs, endMs: startMs + durationMs, localMs: 0 }]
  return slices.flatMap(slice => shapePatch(clip, shape, slice, width, height) ?? [])
}

function isAnimated({ keyframes = [] }: EditorClip): boolean {
  const looks = keyframes.map(({ shape, gradient, effects, scale = 1 }) =>
    JSON.stringify([shape ?? null, gradient ?? null, effects ?? null, scale.toFixed(4)]),
  )
  return new Set(looks).size > 1
}

function lookKey(clip: EditorClip, localMs: number): string {
  const style = shapeStyleAt(clip, localMs)
  if (!style) return ''
  const { scale } = transformAt(clip, localMs, false)
  const size = [style.widthPct, style.heightPct].map(pct => (pct * scale).toFixed(1))
  const stroke = [style.strokeColor, Math.round(style.strokeWidthPct * 100), Math.round(style.radiusPct)]
  const { gradient } = fillAt(clip, localMs)
  return JSON.stringify([size, style.fill, stroke, gradient, layerEffectsAt(clip, localMs)])
}

const INWARDS = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 }

function shapePatch(
  clip: EditorClip,
  shape: ClipShape,
  { localMs, ...span }: LookSlice,
  width: number,
  height: number,
): DrawnPatch | null {
  const style = shapeStyleAt(clip, localMs) ?? shape
  const { gradient } = fillAt(clip, localMs)
  if (!gradient && !style.fill && !(style.strokeColor && style.strokeWidthPct > 0)) return null

  const { scale } = transformAt(clip, localMs, false)
  const w = Math.max(1, (style.widthPct / 100) * width * scale)
  const h = Math.max(1, (style.heightPct / 100) * height * scale)
  const request = { kind: shape.kind, shape: style, gradient, effects: layerEffectsAt(clip, localMs) }
  const { canvas, margin } = drawShapeCanvas(document, request, w, h, height / 100, RASTER_FILTER_ID)

  const { xPct = 50, yPct = 50 } = clip.keyframes?.[0] ?? clip.transform ?? {}
  const anchor = { x: (xPct / 100) * width, y: (yPct / 100) * height }
  const { anchor: side = 'center', anchorY = 'center' } = shape
  const corner = { x: anchor.x - INWARDS[side] * w - margin, y: anchor.y - INWARDS[anchorY] * h - margin }
  return patchOf(canvas, corner, anchor, span)
}

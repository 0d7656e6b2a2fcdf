/*
 * Draws a shape clip as timed pictures. A clip whose keyframes all look alike takes the short way
 * and is drawn once, at its start; otherwise it is cut into runs by a key of size and style, and
 * each different look is drawn once. When the renderer scales the pictures, a drawn size shared by
 * many moments replaces the true size in both key and drawing, so that growth alone yields few
 * pictures.
 */
import { fillAt } from '../../model/look/fill'
import { layerEffectsAt } from '../../model/look/layerEffects'
import { shapeStyleAt } from '../../model/look/shapeStyle'
import type { ClipShape, EditorClip } from '../../model/types'
import { clipSizeAt, type ClipSize } from '../clipSize'
import { drawShapeCanvas } from '../drawing/shapeCanvas'
import { drawnSizes, softEffectsPx } from './drawnSize'
import { patchOf, RASTER_FILTER_ID, type DrawnPatch } from './drawnPicture'
import { drawnLooks, MOST_SLICES, segmentByLook, type LookSlice } from './segmentByLook'

/**
 * The pictures of a shape: one, or one for each look that its keyframes give it. A renderer that can scale them gets few
 * pictures of a shape that grows.
 */
export function shapePatches(
  clip: EditorClip,
  width: number,
  height: number,
  areScaled = false,
): DrawnPatch[] {
  const { shape, startMs, durationMs } = clip
  if (!shape) return []
  if (!isAnimated(clip)) {
    const slice = { startMs, endMs: startMs + durationMs, localMs: 0 }
    // `shapePatch` answers null for a shape with nothing to paint, which becomes an empty list
    // here.
    return [shapePatch(clip, shape, slice, clipSizeAt(clip, 0), width, height) ?? []].flat()
  }
  const sizes = areScaled ? drawnSizes(clip, clipMs => clipSizeAt(clip, clipMs), MOST_SLICES) : null
  // Whatever keeps its thickness while the shape is scaled limits how far apart drawn sizes may
  // lie, and the larger of stroke and effects decides. At a height of 1080, a stroke of 1 percent
  // gives 5.4 px, and `drawnSizes` then steps by 1 + 0.54 / 5.4 = 1.1.
  const drawnSizeAt = (clipMs: number) => {
    const { strokeColor, strokeWidthPct } = shapeStyleAt(clip, clipMs) ?? shape
    const strokePx = strokeColor ? (strokeWidthPct / 2) * (height / 100) : 0
    const effectsPx = softEffectsPx(layerEffectsAt(clip, clipMs), height / 100)
    return sizes?.(clipMs, Math.max(strokePx, effectsPx), height) ?? null
  }
  const runs = segmentByLook(clip, clipMs => lookKey(clip, clipMs, drawnSizeAt(clipMs)))
  return drawnLooks(runs, slice => {
    const drawnSize = drawnSizeAt(slice.localMs)
    const size = drawnSize ?? clipSizeAt(clip, slice.localMs)
    const patch = shapePatch(clip, shape, slice, size, width, height)
    return patch ? [{ ...patch, ...(drawnSize && { drawnSize }) }] : []
  })
}

/**
 * Position is left out on purpose: a shape that only moves stays one picture. Fewer than two
 * keyframes never count as animated.
 */
function isAnimated({ keyframes = [] }: EditorClip): boolean {
  const looks = keyframes.map(({ shape, gradient, effects, scale = 1 }) =>
    JSON.stringify([shape ?? null, gradient ?? null, effects ?? null, scale.toFixed(4)]),
  )
  return new Set(looks).size > 1
}

/**
 * Whatever changes the drawing has to be in this key, or `drawnLooks` would reuse a picture that
 * no longer fits. Sizes are rounded to a tenth of a percent, so smaller changes share one.
 */
function lookKey(clip: EditorClip, localMs: number, drawnSize: ClipSize | null): string {
  const style = shapeStyleAt(clip, localMs)
  if (!style) return ''
  const { w, h } = drawnSize ?? clipSizeAt(clip, localMs)
  const size = [w, h].map(pct => pct.toFixed(1))
  const stroke = [style.strokeColor, Math.round(style.strokeWidthPct * 100), Math.round(style.radiusPct)]
  const { gradient } = fillAt(clip, localMs)
  return JSON.stringify([size, style.fill, stroke, gradient, layerEffectsAt(clip, localMs)])
}

/**
 * The part of the shape's size that lies left of or above its anchor. For a shape 192 px wide
 * anchored at x = 960, `left` starts it at 960, `center` at 864 and `right` at 768, before the
 * margin is taken off.
 */
const INWARDS = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 }

function shapePatch(
  clip: EditorClip,
  shape: ClipShape,
  { localMs, ...span }: LookSlice,
  size: ClipSize,
  width: number,
  height: number,
): DrawnPatch | null {
  const style = shapeStyleAt(clip, localMs) ?? shape
  const { gradient } = fillAt(clip, localMs)
  // Effects alone are not enough for a picture: there must be a gradient, a fill or a stroke with
  // some width.
  if (!gradient && !style.fill && !(style.strokeColor && style.strokeWidthPct > 0)) return null

  const w = Math.max(1, (size.w / 100) * width)
  const h = Math.max(1, (size.h / 100) * height)
  const request = { kind: shape.kind, shape: style, gradient, effects: layerEffectsAt(clip, localMs) }
  const { canvas, margin } = drawShapeCanvas(document, request, w, h, height / 100, RASTER_FILTER_ID)

  const { xPct = 50, yPct = 50 } = clip.keyframes?.[0] ?? clip.transform ?? {}
  const anchor = { x: (xPct / 100) * width, y: (yPct / 100) * height }
  const { anchor: side = 'center', anchorY = 'center' } = shape
  const corner = { x: anchor.x - INWARDS[side] * w - margin, y: anchor.y - INWARDS[anchorY] * h - margin }
  return patchOf(canvas, corner, anchor, span)
}

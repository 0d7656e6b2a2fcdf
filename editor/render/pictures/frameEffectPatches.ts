import { fxRampState } from '../../model/fx/states'
import { DEFAULT_FRAME_RADIUS_PCT } from '../../model/look/frame'
import { hasLayerEffects } from '../../model/look/layerEffects'
import { frameAt } from '../../model/store/valuesAt'
import { defaultTransform, transformAt } from '../../model/motion/transform'
import type { ClipFrame, EditorClip, LayerEffects } from '../../model/types'
import { applyEffectsFilter } from '../drawing/canvasFilters'
import { effectsMargin } from '../drawing/effectsFilter'
import { shapeOutline } from '../drawing/shapeOutline'
import { newCanvas, patchOf, RASTER_FILTER_ID, type DrawnPatch } from './drawnPicture'
import { segmentByLook, type LookSlice } from './segmentByLook'

/** The shadows and glows of a framed layer, without the layer itself: those under it, then those over it. */
export function frameEffectPatches(
  clip: EditorClip,
  width: number,
  height: number,
  size?: { w: number; h: number },
): DrawnPatch[] {
  const aspect = size ? Math.max(0.05, size.w / Math.max(1, size.h)) : 16 / 9
  const widthAt = (localMs: number) => {
    const { scale } = clip.keyframes?.length
      ? transformAt(clip, localMs, false)
      : (clip.transform ?? defaultTransform(false))
    return width * Math.max(0.02, scale) * fxRampState(clip, localMs, 'video', width, height).scale
  }
  const slices = segmentByLook(clip, localMs => {
    const frame = frameAt(clip, localMs)
    const effects = hasLayerEffects(frame?.effects) ? frame.effects : null
    return effects
      ? JSON.stringify([
          Math.round(widthAt(localMs)),
          frame?.shape,
          Math.round(frame?.radiusPct ?? 0),
          effects,
        ])
      : ''
  })
  return slices.flatMap(slice => {
    const frame = frameAt(clip, slice.localMs)
    if (!frame || !hasLayerEffects(frame.effects)) return []
    const w = Math.max(1, widthAt(slice.localMs))
    const h = Math.max(1, w / aspect)
    const box = frame.shape === 'circle' ? { w: Math.min(w, h), h: Math.min(w, h) } : { w, h }
    return effectPictures(clip, frame, frame.effects, slice, box, { width, height })
  })
}

function effectPictures(
  clip: EditorClip,
  frame: ClipFrame,
  effects: LayerEffects,
  { startMs, endMs }: LookSlice,
  { w, h }: { w: number; h: number },
  output: { width: number; height: number },
): DrawnPatch[] {
  const unitPx = output.height / 100
  const margin = effectsMargin(effects, unitPx)
  const silhouette = newCanvas(w + 2 * margin, h + 2 * margin)
  const context = silhouette.getContext('2d')
  if (!context) return []
  const radiusPct = frame.shape === 'rounded' ? (frame.radiusPct ?? DEFAULT_FRAME_RADIUS_PCT) : 0
  const kind = frame.shape === 'circle' ? 'circle' : 'rect'
  shapeOutline(context, kind, margin, margin, w, h, (Math.min(w, h) * radiusPct) / 100)
  context.fill()

  const { xPct = 50, yPct = 50 } = clip.keyframes?.[0] ?? clip.transform ?? {}
  const anchor = { x: (xPct / 100) * output.width, y: (yPct / 100) * output.height }
  const corner = { x: anchor.x - w / 2 - margin, y: anchor.y - h / 2 - margin }
  const shows = (...parts: (keyof LayerEffects)[]) => parts.some(part => (effects[part]?.opacity ?? 0) > 0)
  const roles = [
    ...(shows('dropShadow', 'outerGlow') ? (['under'] as const) : []),
    ...(shows('innerShadow', 'innerGlow') ? (['over'] as const) : []),
  ]
  return roles.map(role => {
    const id = `${RASTER_FILTER_ID}-${role}`
    const picture = applyEffectsFilter(document, silhouette, effects, unitPx, id, role)
    return { role, ...patchOf(picture, corner, anchor, { startMs, endMs }) }
  })
}

/*
 * Turns the shadows and glows of a framed clip into timed pictures. The clip is cut into runs by a
 * key of width, shape, corner radius and effects; a key that returns reuses its pictures with new
 * times. To draw a look, the frame's outline is filled as a silhouette and filtered, once for the
 * effects below the layer and once for those above. The key and the drawing must take their width
 * from the same helper, or a run could get a picture of the wrong size.
 */
import { fxRampState } from '../../model/fx/states'
import { DEFAULT_FRAME_RADIUS_PCT } from '../../model/look/frame'
import { hasLayerEffects } from '../../model/look/layerEffects'
import { frameAt } from '../../model/store/valuesAt'
import type { ClipFrame, EditorClip, LayerEffects } from '../../model/types'
import { clipSizeAt } from '../clipSize'
import { applyEffectsFilter } from '../drawing/canvasFilters'
import { effectsMargin } from '../drawing/effectsFilter'
import { shapeOutline } from '../drawing/shapeOutline'
import { drawnSizes, softEffectsPx } from './drawnSize'
import { newCanvas, patchOf, RASTER_FILTER_ID, type DrawnPatch } from './drawnPicture'
import { drawnLooks, MOST_SLICES, segmentByLook, type LookSlice } from './segmentByLook'

/**
 * The shadows and glows of a framed layer, without the layer itself: those under it, then those over it. A renderer that
 * can scale them gets few pictures of a layer that grows.
 */
export function frameEffectPatches(
  clip: EditorClip,
  width: number,
  height: number,
  size?: { w: number; h: number },
  areScaled = false,
): DrawnPatch[] {
  // Held to at least 0.05 so that `w / aspect` can't grow without bound; a height of 0 counts as
  // 1.
  const aspect = size ? Math.max(0.05, size.w / Math.max(1, size.h)) : 16 / 9
  const scaleAt = (localMs: number) => {
    const scale = clipSizeAt(clip, localMs).w * fxRampState(clip, localMs, 'video', width, height).scale
    return { w: scale, h: scale }
  }
  const sizes = areScaled ? drawnSizes(clip, scaleAt, MOST_SLICES) : null
  const drawnSizeAt = (localMs: number, effects: LayerEffects) =>
    sizes?.(localMs, softEffectsPx(effects, height / 100), height) ?? null
  const widthAt = (localMs: number, effects: LayerEffects) =>
    width * (drawnSizeAt(localMs, effects) ?? scaleAt(localMs)).w
  // Whole pixels keep growth too small to see from costing another picture. Times without effects
  // share the empty key, for which nothing is drawn.
  const runs = segmentByLook(clip, localMs => {
    const frame = frameAt(clip, localMs)
    const effects = hasLayerEffects(frame?.effects) ? frame.effects : null
    return effects
      ? JSON.stringify([
          Math.round(widthAt(localMs, effects)),
          frame?.shape,
          Math.round(frame?.radiusPct ?? 0),
          effects,
        ])
      : ''
  })
  return drawnLooks(runs, slice => {
    const frame = frameAt(clip, slice.localMs)
    if (!frame || !hasLayerEffects(frame.effects)) return []
    const w = Math.max(1, widthAt(slice.localMs, frame.effects))
    const h = Math.max(1, w / aspect)
    // A circle takes the shorter side: 960 by 540 becomes 540 by 540.
    const box = frame.shape === 'circle' ? { w: Math.min(w, h), h: Math.min(w, h) } : { w, h }
    const pictures = effectPictures(clip, frame, frame.effects, slice, box, { width, height })
    const drawnSize = drawnSizeAt(slice.localMs, frame.effects)
    return drawnSize ? pictures.map(picture => ({ ...picture, drawnSize })) : pictures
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
  // Effects reach beyond the frame, so the canvas has the margin on all four sides; without it
  // they would be cut off at the edge.
  const silhouette = newCanvas(w + 2 * margin, h + 2 * margin)
  const context = silhouette.getContext('2d')
  if (!context) return []
  const radiusPct = frame.shape === 'rounded' ? (frame.radiusPct ?? DEFAULT_FRAME_RADIUS_PCT) : 0
  const kind = frame.shape === 'circle' ? 'circle' : 'rect'
  shapeOutline(context, kind, margin, margin, w, h, (Math.min(w, h) * radiusPct) / 100)
  context.fill()

  // Only the first keyframe places the picture, as movement is not part of the key. For a centred
  // box of 960 by 540 in a 1920 by 1080 frame, the corner is 480, 270, less the margin both ways.
  const { xPct = 50, yPct = 50 } = clip.keyframes?.[0] ?? clip.transform ?? {}
  const anchor = { x: (xPct / 100) * output.width, y: (yPct / 100) * output.height }
  const corner = { x: anchor.x - w / 2 - margin, y: anchor.y - h / 2 - margin }
  const shows = (...parts: (keyof LayerEffects)[]) => parts.some(part => (effects[part]?.opacity ?? 0) > 0)
  // A role whose effects are absent or have no opacity gets no picture.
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

/*
 * Places a layer on the stage and turns the result into CSS. `layerBox` reads the clip's transform
 * at the playhead and yields a box in stage pixels that is described by its centre. `boxStyle`
 * converts that to a left and top corner and adds the entrance or exit ramp, while `frameMask`
 * works inside the box, counted from its own corner.
 */
import type { CSSProperties } from 'vue'
import type { FxRampState } from '../../model/fx/states'
import { DEFAULT_FRAME_RADIUS_PCT } from '../../model/look/frame'
import { coveringFrame } from '../../model/motion/transform'
import type { ClipFrame, EditorClip } from '../../model/types'
import type { FrameContext } from './frameContext'

/** Size and centre of a layer in stage pixels. */
export interface LayerBox {
  w: number
  h: number
  cx: number
  cy: number
  rotateDeg: number
}

const px = (value: number) => `${value}px`

/** The main picture fills the frame at scale 1; others are as wide as their scale says. */
export function layerBox(context: FrameContext, clip: EditorClip, isMain: boolean): LayerBox {
  const { comp, timeMs, stage } = context
  const place = comp.transformAtPlayhead(clip, timeMs)
  const { xPct, yPct, scale, rotateDeg = 0 } = isMain ? coveringFrame(place) : place
  const cx = (xPct / 100) * stage.width
  const cy = (yPct / 100) * stage.height
  const w = stage.width * scale
  // A main clip takes the shape of the stage, not of its medium, and any turn is dropped.
  if (isMain) return { w, h: stage.height * scale, cx, cy, rotateDeg: 0 }
  if (clip.sourceType === 'shape' && clip.shape) return shapeBox(context, clip, { cx, cy, scale, rotateDeg })
  return { w, h: w / aspectOf(context, clip), cx, cy, rotateDeg }
}

function aspectOf({ mediaAspect }: FrameContext, { sourceType, animate, srcUrl }: EditorClip): number {
  // A height of zero counts as 1, so the division stays finite.
  if (sourceType === 'animate' && animate) return animate.width / Math.max(1, animate.height)
  return mediaAspect(srcUrl)
}

function shapeBox(
  { comp, timeMs, stage }: FrameContext,
  clip: EditorClip,
  { cx, cy, scale, rotateDeg }: Omit<LayerBox, 'w' | 'h'> & { scale: number },
): LayerBox {
  const style = comp.shapeAtPlayhead(clip, timeMs) ?? clip.shape
  // At least one pixel remains in both directions, even when a size is missing or zero.
  const w = Math.max(1, ((style?.widthPct ?? 0) / 100) * stage.width * scale)
  const h = Math.max(1, ((style?.heightPct ?? 0) / 100) * stage.height * scale)
  // The position marks the anchored edge, not the centre.
  const inwards = { left: 0.5, top: 0.5, center: 0, right: -0.5, bottom: -0.5 }
  // Half a size is added or taken off to get from edge to centre: anchored left at 192 px with a
  // width of 128 px, the centre is at 256.
  const { anchor = 'center', anchorY = 'center' } = clip.shape ?? {}
  return { w, h, cx: cx + inwards[anchor] * w, cy: cy + inwards[anchorY] * h, rotateDeg }
}

/** Movement of entrances and exits, then the layer's own turn. */
export function layerTransform({ dx, dy, scale }: FxRampState, rotateDeg: number): string {
  // CSS applies the rightmost function first, so the layer turns and scales about itself and the
  // shift stays along the axes of the stage.
  const moved = `translate(${px(dx)}, ${px(dy)}) scale(${scale})`
  return Math.abs(rotateDeg) > 0.05 ? `${moved} rotate(${rotateDeg}deg)` : moved
}

export function boxStyle({ w, h, cx, cy, rotateDeg }: LayerBox, ramp: FxRampState, z: number): CSSProperties {
  return {
    left: px(cx - w / 2),
    top: px(cy - h / 2),
    width: px(w),
    height: px(h),
    zIndex: z,
    transform: layerTransform(ramp, rotateDeg),
    opacity: ramp.alpha,
  }
}

export const NO_RAMP: FxRampState = { alpha: 1, dx: 0, dy: 0, scale: 1, flash: 0, typing: 1 }

const WHOLE_BOX: CSSProperties = { left: '0', top: '0', width: '100%', height: '100%' }

/** `borderPx` is the border's width on the stage. */
export function frameMask(frame: ClipFrame | null, { w, h }: LayerBox, borderPx: number): CSSProperties {
  if (!frame) return WHOLE_BOX
  // Circle and corner radius both go by the shorter side, so a box of 200 by 100 holds a circle of
  // 100 that starts 50 px from the left.
  const side = Math.min(w, h)
  const border = borderPx > 0 ? `${px(borderPx)} solid ${frame.borderColor}` : 'none'
  if (frame.shape === 'circle') {
    const place = { left: px((w - side) / 2), top: px((h - side) / 2), width: px(side), height: px(side) }
    return { ...place, borderRadius: '50%', border }
  }
  const radiusPct = frame.shape === 'rounded' ? (frame.radiusPct ?? DEFAULT_FRAME_RADIUS_PCT) : 0
  return { ...WHOLE_BOX, borderRadius: px((side * radiusPct) / 100), border }
}

import { clamp, lerp } from '../numbers'
import type { ClipFrame } from '../types'
import { mixHexColor } from './color'
import { lerpLayerEffects } from './layerEffects'

type FrameOrNone = ClipFrame | null | undefined

export const DEFAULT_FRAME_RADIUS_PCT = 18

/** How wide a border is drawn on a layer of some size: never so wide that it hides the picture. */
export function shownBorder(border: number, { w, h }: { w: number; h: number }): number {
  return clamp(border || 0, 0, 0.24 * Math.min(w, h))
}

/** A frame without a partner does not fade: it comes or goes at the end. */
export function lerpFrame(from: FrameOrNone, to: FrameOrNone, t: number): ClipFrame | null {
  if (!from || !to) return (t >= 1 ? to : from) ?? null
  const effects = lerpLayerEffects(from.effects, to.effects, t)
  const hasRadius = from.radiusPct !== undefined || to.radiusPct !== undefined
  return {
    shape: t >= 1 ? to.shape : from.shape,
    borderWidth: lerp(from.borderWidth, to.borderWidth, t),
    borderColor: mixHexColor(from.borderColor, to.borderColor, t),
    ...(hasRadius && { radiusPct: lerp(from.radiusPct ?? 0, to.radiusPct ?? 0, t) }),
    ...(effects && { effects }),
  }
}

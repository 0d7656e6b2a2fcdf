import { lerp } from '../numbers'
import type { ClipFrame } from '../types'
import { mixHexColor } from './color'
import { lerpLayerEffects } from './layerEffects'

type FrameOrNone = ClipFrame | null | undefined

export const DEFAULT_FRAME_RADIUS_PCT = 18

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

import { clamp, lerp } from '../numbers'
import type { ClipTransform, EditorClip } from '../types'
import { easeChannel } from './keyframes'

export const DEFAULT_OVERLAY_SCALE = 0.4
export const OVERLAY_MIN_SCALE = 0.05
export const MIN_MAIN_SCALE = 1
export const MAX_LAYER_SCALE = 4

export function defaultTransform(isMain: boolean): ClipTransform {
  return { xPct: 50, yPct: 50, scale: isMain ? 1 : DEFAULT_OVERLAY_SCALE }
}

/** Keeps a main picture over the whole canvas and an overlay within reach. */
export function clampTransform(transform: ClipTransform, isMain: boolean): ClipTransform {
  if (!isMain) {
    return {
      ...transform,
      xPct: clamp(transform.xPct, -30, 130),
      yPct: clamp(transform.yPct, -30, 130),
      scale: clamp(transform.scale, OVERLAY_MIN_SCALE, MAX_LAYER_SCALE),
    }
  }
  return coveringFrame({ ...transform, scale: Math.min(transform.scale, MAX_LAYER_SCALE) })
}

/** The nearest place where a picture of the main layer leaves no part of the frame empty. */
export function coveringFrame(transform: ClipTransform): ClipTransform {
  const scale = Math.max(transform.scale, MIN_MAIN_SCALE)
  const reach = (scale - 1) * 50
  return {
    xPct: clamp(transform.xPct, 50 - reach, 50 + reach),
    yPct: clamp(transform.yPct, 50 - reach, 50 + reach),
    scale,
    rotateDeg: 0,
  }
}

/**
 * Where a layer lies at a clip-relative time. Once a clip has keyframes they alone decide. Degrees are plain
 * numbers: from 350 to 10 a layer turns back.
 */
export function transformAt(
  clip: Pick<EditorClip, 'keyframes' | 'transform'>,
  t: number,
  isMain: boolean,
): ClipTransform {
  const base = clip.transform ?? defaultTransform(isMain)
  const keyframes = clip.keyframes ?? []
  const next = keyframes.findIndex(keyframe => keyframe.atMs >= t)
  const b = next < 0 ? keyframes.at(-1) : keyframes[next]
  if (!b) return base
  const a = next > 0 ? (keyframes[next - 1] ?? b) : b
  const raw = a === b ? 0 : (t - a.atMs) / Math.max(1, b.atMs - a.atMs)

  const between = (from: number | undefined, to: number | undefined, channel: string, absent: number) =>
    lerp(from ?? absent, to ?? absent, easeChannel(a, channel, raw))
  return {
    xPct: between(a.xPct, b.xPct, 'position', base.xPct),
    yPct: between(a.yPct, b.yPct, 'position', base.yPct),
    scale: between(a.scale, b.scale, isMain ? 'zoom' : 'size', base.scale),
    rotateDeg: between(a.rotateDeg, b.rotateDeg, 'rotation', 0),
  }
}

import { clamp } from '../../model/numbers'
import type { EditorClip, LayerEffects } from '../../model/types'
import type { ClipSize } from '../clipSize'
import { effectsMargin } from '../drawing/effectsFilter'
import { lookSlices } from './segmentByLook'

/** How far shadows and outlines, which don't grow with their clip, may be off, as a part of the frame's height. */
const UNSEEN = 1 / 2000
/** Even a plain picture gets coarse when it is made much smaller. */
const MOST_REDUCED = 2
const LEAST_REDUCED = 1.02

/** What `fixedPx` is for shadows and glows: they are soft, and most of the room that they take is nearly empty. */
export const softEffectsPx = (effects: LayerEffects | null | undefined, unitPx: number) =>
  effectsMargin(effects, unitPx) / 6

/** Answers the size to draw at for a time of the clip; null for a clip that keeps its size. */
export type DrawnSizeAt = (clipMs: number, fixedPx: number, frameHeight: number) => ClipSize | null

/**
 * The sizes at which a growing or shrinking clip is drawn. The renderer makes the pictures smaller for each frame, so a
 * few do for any length: one, as long as everything in it grows alike.
 */
export function drawnSizes(
  clip: EditorClip,
  sizeAt: (clipMs: number) => ClipSize,
  most: number,
): DrawnSizeAt {
  const slices = lookSlices(clip, most)
  const halfMs = clip.durationMs / slices.length / 2
  const around = (clipMs: number) => {
    const sizes = [clipMs - halfMs, clipMs, clipMs + halfMs].map(sizeAt)
    return { w: Math.max(...sizes.map(({ w }) => w)), h: Math.max(...sizes.map(({ h }) => h)) }
  }
  const largest = { w: 0, h: 0 }
  const smallest = { w: Infinity, h: Infinity }
  for (const { localMs } of slices) {
    const { w, h } = around(localMs)
    Object.assign(largest, { w: Math.max(largest.w, w), h: Math.max(largest.h, h) })
    Object.assign(smallest, { w: Math.min(smallest.w, w), h: Math.min(smallest.h, h) })
  }
  const isGrowing = smallest.w < 0.999 * largest.w || smallest.h < 0.999 * largest.h

  /** `fixedPx` is how much lies around the clip, or in it, that keeps its size. */
  return (clipMs, fixedPx, frameHeight) => {
    if (!isGrowing) return null
    const step = clamp(1 + (UNSEEN * frameHeight) / Math.max(1e-6, fixedPx), LEAST_REDUCED, MOST_REDUCED)
    const { w, h } = around(clipMs)
    const side = (size: number, from: number) =>
      from / step ** Math.floor(Math.log(from / Math.max(1e-6, size)) / Math.log(step) + 1e-6)
    return { w: side(w, largest.w), h: side(h, largest.h) }
  }
}

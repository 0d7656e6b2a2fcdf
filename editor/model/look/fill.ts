import { easeChannel, fieldProgress, keyframeSegmentAt } from '../motion/keyframes'
import type { EditorClip, Gradient, Keyframe } from '../types'
import { mixColor } from './color'
import { lerpGradient, recolorGradient } from './gradient'

/** The keyed colour at a clip-relative time, or undefined when no keyframe has one. */
export function colorAt(clip: Pick<EditorClip, 'keyframes'>, t: number): string | undefined {
  const segment = keyframeSegmentAt(clip.keyframes?.filter(keyframe => keyframe.color) ?? [], t)
  if (!segment) return undefined
  const { a, b, raw } = segment
  return mixColor(a.color, b.color, easeChannel(a, 'color', raw)) ?? a.color
}

/** Colour and gradient of a text or shape. A gradient dissolves from and into a flat colour. */
export function fillAt(
  clip: Pick<EditorClip, 'keyframes' | 'text' | 'shape'>,
  t: number,
): { color: string; gradient: Gradient | null } {
  const color = colorAt(clip, t) ?? clip.text?.color ?? clip.shape?.fill ?? '#FFFFFF'
  const segment = keyframeSegmentAt(
    clip.keyframes?.filter(keyframe => keyframe.gradient !== undefined) ?? [],
    t,
  )
  if (!segment) return { color, gradient: clip.text?.gradient ?? clip.shape?.gradient ?? null }

  const gradientOf = (side: Keyframe, other: Keyframe) =>
    side.gradient ?? (other.gradient ? recolorGradient(side.color ?? color, other.gradient) : null)
  const { a, b } = segment
  return {
    color,
    gradient: lerpGradient(gradientOf(a, b), gradientOf(b, a), fieldProgress(segment, 'gradient')),
  }
}

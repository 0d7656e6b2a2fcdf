/*
 * Answers how a shape looks at one time of its clip, and whether it paints at all. shapeStyleAt
 * takes the two shape keyframes around the time and blends them field by field, falling back on
 * the clip's own shape when there are none. shapeDraws takes no time: it goes through the clip's
 * own shape and those of its keyframes.
 */
import { fieldProgress, keyframeSegmentAt } from '../motion/keyframes'
import { lerp } from '../numbers'
import type { EditorClip, ShapeStyle } from '../types'
import { mixColor } from './color'

/** The animatable part of a shape. */
export function shapeStyleOf(shape: ShapeStyle): ShapeStyle {
  const { widthPct, heightPct, fill, strokeColor, strokeWidthPct, radiusPct } = shape
  return { widthPct, heightPct, fill, strokeColor, strokeWidthPct, radiusPct }
}

export function lerpShapeStyle(from: ShapeStyle, to: ShapeStyle, t: number): ShapeStyle {
  return {
    widthPct: lerp(from.widthPct, to.widthPct, t),
    heightPct: lerp(from.heightPct, to.heightPct, t),
    fill: mixColor(from.fill, to.fill, t),
    strokeColor: mixColor(from.strokeColor, to.strokeColor, t),
    strokeWidthPct: lerp(from.strokeWidthPct, to.strokeWidthPct, t),
    radiusPct: lerp(from.radiusPct, to.radiusPct, t),
  }
}

export function shapeStyleAt(clip: Pick<EditorClip, 'keyframes' | 'shape'>, t: number): ShapeStyle | null {
  if (!clip.shape) return null
  // Keyframes without a shape are dropped first, so one that only moves the clip can't cut a
  // shape's change in two.
  const segment = keyframeSegmentAt(clip.keyframes?.filter(keyframe => keyframe.shape) ?? [], t)
  const from = segment?.a.shape
  const to = segment?.b.shape
  if (!segment || !from || !to) return shapeStyleOf(clip.shape)
  return lerpShapeStyle(from, to, fieldProgress(segment, 'shape'))
}

/**
 * An outline needs both a colour and a width above 0; a fill is enough alone.
 */
const stylePaints = (style: ShapeStyle) =>
  Boolean(style.fill) || (Boolean(style.strokeColor) && style.strokeWidthPct > 0)

/** Whether a shape can be seen at any time of its clip. */
export function shapeDraws(clip: Pick<EditorClip, 'keyframes' | 'shape'>): boolean {
  const { shape, keyframes = [] } = clip
  if (!shape) return false
  return (
    Boolean(shape.gradient) ||
    stylePaints(shape) ||
    keyframes.some(keyframe => keyframe.shape && (Boolean(keyframe.gradient) || stylePaints(keyframe.shape)))
  )
}

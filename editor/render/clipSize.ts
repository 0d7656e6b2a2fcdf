import { channelAt } from '../model/motion/keyframes'
import { keyframeChannelExpr } from '../model/motion/keyframeExpr'
import { defaultTransform, transformAt } from '../model/motion/transform'
import { shapeStyleAt } from '../model/look/shapeStyle'
import { num } from '../model/numbers'
import type { EditorClip, Keyframe } from '../model/types'

/**
 * How large a clip is: the font size of a title, the sides of a shape, the scale of footage. Only the proportion
 * between two sizes of one clip has a meaning.
 */
export interface ClipSize {
  w: number
  h: number
}

export const SMALLEST_SCALE = 0.02

export function clipSizeAt(clip: EditorClip, clipMs: number): ClipSize {
  if (clip.text) {
    const size =
      channelAt(clip, keyframe => keyframe.fontSizePct, clipMs, 'textSize') ?? clip.text.fontSizePct
    return { w: size, h: size }
  }
  const scale = Math.max(SMALLEST_SCALE, transformAt(clip, clipMs, false).scale)
  const { widthPct = 1, heightPct = 1 } = shapeStyleAt(clip, clipMs) ?? {}
  return { w: scale * widthPct, h: scale * heightPct }
}

/** The largest that keyframes make footage: its layer is prepared at that size and only ever made smaller. */
export function largestScale({ keyframes = [], transform = defaultTransform(false) }: EditorClip): number {
  const scales = keyframes.map(({ scale }) => scale ?? transform.scale)
  return Math.max(SMALLEST_SCALE, ...(scales.length > 0 ? scales : [transform.scale]))
}

/** The same as expressions of clip time in seconds. */
export function clipSizeExprs(clip: EditorClip, time: string): { w: string; h: string } {
  const { text, shape, transform = defaultTransform(false), keyframes = [] } = clip
  const along = (read: (keyframe: Keyframe) => number | undefined, still: number, channel: string) =>
    keyframes.some(keyframe => read(keyframe) !== undefined)
      ? keyframeChannelExpr(keyframes, read, time, channel)
      : num(still, 4)
  if (text) {
    const size = along(({ fontSizePct }) => fontSizePct, text.fontSizePct, 'textSize')
    return { w: size, h: size }
  }
  const scale = along(
    keyframe => Math.max(SMALLEST_SCALE, keyframe.scale ?? transform.scale),
    Math.max(SMALLEST_SCALE, transform.scale),
    'size',
  )
  if (!shape) return { w: scale, h: scale }
  const side = (name: 'widthPct' | 'heightPct') =>
    `(${scale})*(${along(keyframe => keyframe.shape?.[name], shape[name], 'shape')})`
  return { w: side('widthPct'), h: side('heightPct') }
}

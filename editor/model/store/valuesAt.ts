import { fillAt } from '../look/fill'
import { lerpFrame } from '../look/frame'
import { GRADE_DEFAULTS, lerpGrade } from '../look/grade'
import { layerEffectsAt } from '../look/layerEffects'
import { shapeStyleAt } from '../look/shapeStyle'
import { fieldProgress, keyframeNear, keyframeSegmentAt } from '../motion/keyframes'
import { transformAt } from '../motion/transform'
import { lerp } from '../numbers'
import { flatEq, lerpEq } from '../sound/eq'
import type { AudioEq, ClipFrame, ColorGrade, EditorClip, Keyframe } from '../types'
import { fillsFrame, type StoreState } from './state'

export function clipTime(clip: EditorClip, atMs: number): number {
  // Not clamped: a time before the clip gives a negative number.
  return Math.round(atMs - clip.startMs)
}

/**
 * A value that single keyframes may carry. `of` reads it from a keyframe, or gives what stands in for it.
 * Null when no keyframe carries it: the clip's own value then holds.
 */
function keyed<T>(
  clip: EditorClip,
  clipMs: number,
  channel: 'grade' | 'frame' | 'volume' | 'eq',
  of: (keyframe: Keyframe) => T,
  mix: (from: T, to: T, progress: number) => T,
): { value: T } | null {
  // Compared with undefined and not tested for truth, so a volume of 0 or a frame of null counts
  // as carried.
  if (!clip.keyframes?.some(keyframe => keyframe[channel] !== undefined)) return null
  const segment = keyframeSegmentAt(clip.keyframes, clipMs)
  if (!segment) return null
  const { a, b } = segment
  return { value: a === b ? of(a) : mix(of(a), of(b), fieldProgress(segment, channel)) }
}

export function gradeAt(clip: EditorClip, clipMs: number): ColorGrade | null {
  const of = (keyframe: Keyframe) => keyframe.grade ?? clip.color ?? GRADE_DEFAULTS
  // Null means that neither a keyframe nor the clip has a grade.
  return keyed(clip, clipMs, 'grade', of, lerpGrade)?.value ?? clip.color ?? null
}

export function eqAt(clip: EditorClip, clipMs: number): AudioEq | null {
  const of = (keyframe: Keyframe) => keyframe.eq ?? clip.eq ?? flatEq()
  return keyed(clip, clipMs, 'eq', of, lerpEq)?.value ?? clip.eq ?? null
}

export function volumeAt(clip: EditorClip, clipMs: number): number {
  return keyed(clip, clipMs, 'volume', ({ volume }) => volume ?? clip.volume, lerp)?.value ?? clip.volume
}

export function frameAt(clip: EditorClip, clipMs: number): ClipFrame | null {
  // A keyframe's null is a frame taken away, not one that is missing.
  const of = ({ frame }: Keyframe) => (frame === undefined ? (clip.frame ?? null) : frame)
  const found = keyed(clip, clipMs, 'frame', of, lerpFrame)
  // `found` is tested and not its value, because a value of null means no frame. Falling through
  // with `??` would bring back the clip's own one.
  return found ? found.value : (clip.frame ?? null)
}

/** Every value of a clip at a time on the timeline. */
export function valueReaders(state: StoreState) {
  const readAt =
    <T>(read: (clip: EditorClip, clipMs: number) => T) =>
    (clip: EditorClip, atMs: number) =>
      read(clip, clipTime(clip, atMs))

  return {
    keyframeAtPlayhead: readAt((clip, clipMs) => keyframeNear(clip, clipMs) ?? null),
    fillAtPlayhead: readAt(fillAt),
    layerEffectsAtPlayhead: readAt(layerEffectsAt),
    shapeAtPlayhead: readAt(shapeStyleAt),
    gradeAtPlayhead: readAt(gradeAt),
    frameAtPlayhead: readAt(frameAt),
    volumeAtPlayhead: readAt(volumeAt),
    eqAtPlayhead: readAt(eqAt),
    // Takes the time unrounded, unlike the readers above, and needs the store to tell whether the
    // clip has to fill the frame.
    transformAtPlayhead: (clip: EditorClip, atMs: number) =>
      transformAt(clip, atMs - clip.startMs, fillsFrame(state, clip)),
  }
}

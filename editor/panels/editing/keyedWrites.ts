import type { CompositionStore } from '../../model/store'
import type { AudioEq, ClipFrame, ColorGrade, EditorClip, LayerEffects } from '../../model/types'

interface Place {
  xPct?: number
  yPct?: number
  scale?: number
}

/** Whether an edit of a value that can't be shifted as a whole belongs into a keyframe. */
export function recordsInKeyframe(
  comp: CompositionStore,
  clip: EditorClip,
  channel: 'grade' | 'frame',
): boolean {
  const { keyframes = [] } = clip
  return (
    keyframes.length > 0 &&
    (comp.keyframeEditing(clip.id) || keyframes.some(keyframe => keyframe[channel] !== undefined))
  )
}

/** Makes the keyframe at a time the edited one; there is one afterwards. */
function aimAtKeyframe(comp: CompositionStore, clip: EditorClip, atMs: number): void {
  const keyframe = comp.keyframeAtPlayhead(clip, atMs)
  const isAimedAt = comp.keyframeEditing(clip.id) && comp.kfEdit?.atMs === keyframe?.atMs
  if (!keyframe) comp.addKeyframe(clip.id, atMs)
  else if (!isAimedAt) comp.enterKeyframeEdit(clip.id, keyframe.atMs)
}

/** A clip that moves gets its place in a keyframe, any other one as it is. */
export function writePlace(comp: CompositionStore, clip: EditorClip, atMs: number, place: Place): void {
  if (!clip.keyframes?.length) return comp.setClipTransform(clip.id, place)
  aimAtKeyframe(comp, clip, atMs)
  comp.updateKeyframeAt(clip.id, atMs, place)
}

export function writeGrade(
  comp: CompositionStore,
  clip: EditorClip,
  atMs: number,
  grade: ColorGrade | null,
): void {
  if (recordsInKeyframe(comp, clip, 'grade')) aimAtKeyframe(comp, clip, atMs)
  comp.setColorAt(clip.id, atMs, grade)
}

export function writeFrame(
  comp: CompositionStore,
  clip: EditorClip,
  atMs: number,
  frame: ClipFrame | null,
): void {
  if (recordsInKeyframe(comp, clip, 'frame')) aimAtKeyframe(comp, clip, atMs)
  comp.setFrameAt(clip.id, atMs, frame)
}

export function writeEq(comp: CompositionStore, clip: EditorClip, atMs: number, eq: AudioEq | null): void {
  if (clip.keyframes?.length) comp.setAnimatedProp(clip.id, atMs, { eq })
  else comp.setEqAt(clip.id, atMs, eq)
}

/** The shadows and glows of a title or shape, also those that were turned down until nobody sees them. */
export function layerEffectsToEdit(
  comp: CompositionStore,
  clip: EditorClip,
  atMs: number,
): LayerEffects | undefined {
  const isKeyed = clip.keyframes?.some(({ effects }) => effects !== undefined)
  if (!isKeyed) return (clip.text ?? clip.shape)?.effects
  return comp.keyframeAtPlayhead(clip, atMs)?.effects ?? comp.layerEffectsAtPlayhead(clip, atMs)
}

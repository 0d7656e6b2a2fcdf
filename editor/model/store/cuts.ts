import { toRaw } from 'vue'
import { fxOfClipPart, fxOfTrimmedClip, fxStretched } from '../fx/parts'
import { isImageMime } from '../media'
import { motionForLength } from '../motion/cameraMotions'
import { clamp } from '../numbers'
import { rampOfPart, sourceUntil } from '../timing/rampParts'
import type { EditorClip, FxSpan, Keyframe } from '../types'
import { keyframesOfPart } from './cutKeyframes'
import { duplicateOf } from './newClips'

/**
 * What the stretch of a clip between two of its times needs, to show what it showed: its length, in-point and
 * speed. It may reach beyond the clip. A reversed clip plays its source from the far end.
 */
export function playbackOfPart(clip: EditorClip, fromMs: number, toMs: number) {
  const before = sourceUntil(clip, fromMs)
  const after = sourceUntil(clip, clip.durationMs) - sourceUntil(clip, toMs)
  const { durationMs, speedCurve } = clip
  return {
    durationMs: toMs - fromMs,
    inMs: Math.max(0, clip.inMs + (clip.reversed ? after : before)),
    ...(speedCurve && { speedCurve: rampOfPart({ speedCurve, durationMs }, fromMs, toMs) }),
  }
}

export function setKeyframes(clip: EditorClip, keyframes: readonly Keyframe[] | undefined): void {
  if (keyframes && keyframes.length > 0) clip.keyframes = keyframes.map(toRaw)
  else delete clip.keyframes
}

/** The words of a moving caption keep their moments when its beginning moves; those outside are not lit. */
export function shiftWords({ text }: EditorClip, byMs: number): void {
  if (!text?.captionAnim || byMs === 0) return
  text.captionAnim = { ...text.captionAnim, words: wordsShifted(text.captionAnim.words, byMs) }
}

export const wordsShifted = <Word extends { startMs: number; endMs: number }>(
  words: readonly Word[],
  byMs: number,
): Word[] => words.map(word => ({ ...word, startMs: word.startMs + byMs, endMs: word.endMs + byMs }))

/** A camera motion goes on lasting as long as its clip. Answers whether the clip has one. */
function fitMotion(clip: EditorClip, formerMs: number): boolean {
  const motion = motionForLength(clip.keyframes ?? [], formerMs, clip.durationMs)
  if (motion) setKeyframes(clip, motion)
  return motion !== null
}

/** What moves or lasts in a trimmed clip keeps to its moments. A photo has none: its camera motion fits the clip. */
export function refitMovement(clip: EditorClip, formerMs: number, cutMs: number, isMain: boolean): void {
  if (clip.durationMs === formerMs) return
  setFx(clip, fxOfTrimmedClip({ ...clip, durationMs: formerMs }, cutMs, clip.durationMs))
  const isCut = clip.durationMs < formerMs && !isImageMime(clip.mimeType)
  // Keyframes beyond the end stay, for what is trimmed there can be pulled out again.
  if (isCut || !fitMotion(clip, formerMs)) setKeyframes(clip, keyframesOfPart(clip, cutMs, Infinity, isMain))
}

/** For changes of speed: whatever moves or lasts in the clip is stretched with it. */
export function stretching(clip: EditorClip, resize: () => void): void {
  const formerMs = clip.durationMs
  resize()
  const factor = clip.durationMs / formerMs
  if (factor === 1) return
  setFx(clip, fxStretched(clip, factor))
  if (!fitMotion(clip, formerMs))
    setKeyframes(
      clip,
      clip.keyframes?.map(keyframe => ({ ...keyframe, atMs: keyframe.atMs * factor })),
    )
}

/** In start order. */
export function setFx(clip: EditorClip, spans: readonly FxSpan[]): void {
  if (spans.length > 0) clip.fx = spans.map(toRaw).sort((a, b) => a.startMs - b.startMs)
  else delete clip.fx
}

/**
 * Shortens a clip to the stretch between two of its times, with everything in it that counts from its start.
 * Its place on the timeline is the caller's business.
 */
function keepPart(clip: EditorClip, fromMs: number, toMs: number, isMain: boolean): void {
  const losesEnd = toMs < clip.durationMs
  setKeyframes(clip, keyframesOfPart(clip, fromMs, losesEnd ? toMs : Infinity, isMain))
  setFx(clip, fxOfClipPart(clip, fromMs, toMs - fromMs))
  Object.assign(clip, playbackOfPart(clip, fromMs, toMs))
  shiftWords(clip, -fromMs)

  if (fromMs > 0) {
    delete clip.fadeInMs
    delete clip.fadeInCurve
  }
  if (losesEnd) {
    delete clip.fadeOutMs
    delete clip.fadeOutCurve
    clip.transitionAfter = null
  }
  if (clip.fadeInMs) clip.fadeInMs = Math.min(clip.fadeInMs, clip.durationMs)
  if (clip.fadeOutMs) clip.fadeOutMs = Math.min(clip.fadeOutMs, clip.durationMs)
}

/** Takes a stretch off the beginning of a clip. */
export function cutHead(clip: EditorClip, cutMs: number, isMain: boolean): void {
  keepPart(clip, Math.round(clamp(cutMs, 0, clip.durationMs - 1)), clip.durationMs, isMain)
}

/** Leaves only the beginning of a clip. */
export function cutTail(clip: EditorClip, lengthMs: number, isMain: boolean): void {
  keepPart(clip, 0, Math.min(clip.durationMs, Math.max(1, Math.round(lengthMs))), isMain)
}

/** Leaves the part of a clip before an offset and answers the part after it, as a new clip. */
export function cutInTwo(clip: EditorClip, offsetMs: number, isMain: boolean): EditorClip {
  const right = duplicateOf(clip)
  right.startMs = clip.startMs + offsetMs
  if (clip.captionLine) right.captionLine = clip.captionLine // both parts show it
  keepPart(right, offsetMs, clip.durationMs, isMain)
  keepPart(clip, 0, offsetMs, isMain)
  return right
}

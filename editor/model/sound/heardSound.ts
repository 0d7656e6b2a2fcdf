import { clipEndMs, covers, isImageMime, recordingOf } from '../media'
import { copyOf } from '../store/copies'
import { sourceTimeAt } from '../timing/speed'
import type { EditorClip, EditorComposition } from '../types'

interface Stretch {
  startMs: number
  endMs: number
}

/** Shorter than any clip, so that none lies between two looks. */
const STEP_MS = 100
/** Sound that moved by less than a frame is where it was. */
const SAME_MS = 30

export function isHeard({ sourceType, mimeType, hasAudio, muted, volume, keyframes }: EditorClip): boolean {
  if (sourceType !== 'file' || isImageMime(mimeType) || hasAudio === false || muted) return false
  return volume > 0 || Boolean(keyframes?.some(keyframe => (keyframe.volume ?? 0) > 0))
}

function heardClips({ tracks, clips }: EditorComposition): EditorClip[] {
  const enabled = new Set(tracks.filter(track => !track.disabled).map(({ id }) => id))
  return copyOf(clips.filter(clip => enabled.has(clip.trackId) && isHeard(clip)))
}

/** An upload gives a file another id, and cleaning a voice another file, with every word at its time. */
function isSameRecording(one: EditorClip, other: EditorClip): boolean {
  return recordingOf(one) === recordingOf(other) || (one.srcUrl !== undefined && one.srcUrl === other.srcUrl)
}

const sourceMsAt = (clip: EditorClip, atMs: number) => clip.inMs + sourceTimeAt(clip, atMs - clip.startMs)

const overlaps = (clip: EditorClip, { startMs, endMs }: Stretch) =>
  clip.startMs < endMs && clipEndMs(clip) > startMs

/** Whether all that some clips let hear during a stretch is heard at the same times among others. */
function isAmong(clips: readonly EditorClip[], others: readonly EditorClip[], stretch: Stretch): boolean {
  return clips.every(clip => {
    if (!overlaps(clip, stretch)) return true
    const startMs = Math.max(stretch.startMs, clip.startMs)
    const endMs = Math.min(stretch.endMs, clipEndMs(clip))
    const alike = others.filter(other => overlaps(other, { startMs, endMs }) && isSameRecording(clip, other))
    for (let ms = startMs; ms < endMs; ms += STEP_MS) {
      const sourceMs = sourceMsAt(clip, ms)
      const isThere = (other: EditorClip) =>
        covers(other, ms) && Math.abs(sourceMsAt(other, ms) - sourceMs) < SAME_MS
      if (!alike.some(isThere)) return false
    }
    return true
  })
}

/**
 * Remembers what is heard when. Listening takes a while, in which the timeline can change: ask before the times that
 * were found are applied to it.
 */
export function rememberSound(comp: { readonly composition: EditorComposition }) {
  const before = heardClips(comp.composition)
  return {
    /** Whether everything that was heard in these stretches still is; there may be more. */
    isKept(stretches: readonly Stretch[]): boolean {
      const now = heardClips(comp.composition)
      return stretches.every(stretch => isAmong(before, now, stretch))
    },
    /** Whether exactly the same is heard in them. */
    isUnchanged(stretches: readonly Stretch[]): boolean {
      const now = heardClips(comp.composition)
      return stretches.every(stretch => isAmong(before, now, stretch) && isAmong(now, before, stretch))
    },
  }
}

export type RememberedSound = ReturnType<typeof rememberSound>

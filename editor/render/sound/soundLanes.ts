import { clipEndMs, isImageMime } from '../../model/media'
import type { EditorClip } from '../../model/types'
import type { PlanLayers } from '../plan/layers'
import type { MainSegment } from '../plan/mainSegments'

/** A stretch of the timeline with the sound of one clip, or with silence. */
export interface SoundPiece {
  clip: EditorClip | null
  fromMs: number
  toMs: number
  /** How much of it lies over the piece before. */
  overlapMs: number
}

export interface TimeSpan {
  fromMs: number
  toMs: number
}

function isHeard({ mimeType, muted, hasAudio, volume, keyframes }: EditorClip): boolean {
  if (muted || hasAudio === false || isImageMime(mimeType)) return false
  return volume > 0 || Boolean(keyframes?.some(keyframe => (keyframe.volume ?? 0) > 0))
}

/** The main layer's sound, cut and crossed where its picture is. */
export function mainLane(segments: readonly MainSegment[], range: TimeSpan): SoundPiece[] {
  const inRange = (ms: number) => Math.min(range.toMs, Math.max(range.fromMs, ms))
  return segments.flatMap(({ clip, fromMs, toMs, transition }, i) => {
    const before = segments[i - 1]?.transition
    const start = inRange(before?.startMs ?? fromMs)
    const end = inRange(transition?.endMs ?? toMs)
    if (end <= start) return []
    const overlapMs = before ? inRange(before.endMs) - start : 0
    return [{ clip: clip && isHeard(clip) ? clip : null, fromMs: start, toMs: end, overlapMs }]
  })
}

/**
 * Everything else that is heard, in as few lanes as it fits without overlaps: mixing costs by the lane, and a
 * recording cut into hundreds of clips should cost no more than one.
 */
export function otherLanes({ others, music }: PlanLayers, range: TimeSpan): SoundPiece[][] {
  const clips = [...others.filter(clip => clip.sourceType === 'file'), ...music].filter(isHeard)
  const lanes: SoundPiece[][] = []
  for (const clip of clips.sort((a, b) => a.startMs - b.startMs)) {
    const fromMs = Math.max(range.fromMs, clip.startMs)
    const toMs = Math.min(range.toMs, clipEndMs(clip))
    if (toMs <= fromMs) continue
    let lane = lanes.find(pieces => (pieces.at(-1)?.toMs ?? 0) <= fromMs)
    if (!lane) lanes.push((lane = []))
    const freeFromMs = lane.at(-1)?.toMs ?? range.fromMs
    if (fromMs > freeFromMs) lane.push({ clip: null, fromMs: freeFromMs, toMs: fromMs, overlapMs: 0 })
    lane.push({ clip, fromMs, toMs, overlapMs: 0 })
  }
  return lanes
}

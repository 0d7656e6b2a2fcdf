import { clipEndMs } from '../../model/media'
import { clamp } from '../../model/numbers'
import { isHeard } from '../../model/sound/heardSound'
import type { EditorClip } from '../../model/types'
import { isFootage, type PlanLayers } from '../plan/layers'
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

/** The main layer's sound, cut and crossed where its picture is. */
export function mainLane(segments: readonly MainSegment[], range: TimeSpan): SoundPiece[] {
  const inRange = (ms: number) => clamp(ms, range.fromMs, range.toMs)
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
 * recording cut into hundreds of clips should cost no more than one. Clips with a transition between them share a
 * lane, where their sound is crossed as that of the main layer is.
 */
export function otherLanes({ others, music, crossings }: PlanLayers, range: TimeSpan): SoundPiece[][] {
  const lanes: SoundPiece[][] = []
  const laneOf = new Map<EditorClip, SoundPiece[]>()
  const inRange = (ms: number) => clamp(ms, range.fromMs, range.toMs)
  const pieces = [...others.filter(isFootage), ...music].flatMap(clip => {
    const coming = crossings.find(({ to }) => to === clip)
    const going = crossings.find(({ from }) => from === clip)
    // A silent clip also takes its part in a transition: the other one fades.
    if (![clip, coming?.from, going?.to].some(near => near && isHeard(near))) return []
    const fromMs = inRange(coming?.window.startMs ?? clip.startMs)
    const toMs = inRange(going?.window.endMs ?? clipEndMs(clip))
    return toMs > fromMs ? [{ clip, before: coming?.from, fromMs, toMs }] : []
  })
  for (const { clip, before, fromMs, toMs } of pieces.sort((a, b) => a.fromMs - b.fromMs)) {
    let lane = (before && laneOf.get(before)) ?? lanes.find(taken => (taken.at(-1)?.toMs ?? 0) <= fromMs)
    if (!lane) lanes.push((lane = []))
    laneOf.set(clip, lane)
    const freeFromMs = lane.at(-1)?.toMs ?? range.fromMs
    if (fromMs > freeFromMs) lane.push({ clip: null, fromMs: freeFromMs, toMs: fromMs, overlapMs: 0 })
    const overlapMs = Math.max(0, freeFromMs - fromMs)
    lane.push({ clip: isHeard(clip) ? clip : null, fromMs, toMs, overlapMs })
  }
  return lanes
}

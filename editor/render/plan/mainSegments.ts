import { CUT_TOLERANCE_MS, transitionWindow, XFADE_NAMES } from '../../model/clipTransitions'
import { clipEndMs } from '../../model/media'
import type { EditorClip } from '../../model/types'

/** The main layer from its first to its last moment without a hole: clips, and black between them. */
export interface MainSegment {
  /** Null is black and silent. */
  clip: EditorClip | null
  fromMs: number
  toMs: number
  /** Runs around the cut into the next segment, which both sides show. */
  transition: SegmentTransition | null
}

interface SegmentTransition {
  /** FFmpeg's name. */
  name: string
  startMs: number
  endMs: number
}

const SHORTEST_TRANSITION_MS = 80

/** `clips` are in start order. Where clips overlap, the earlier one plays to its end. */
export function mainSegments(clips: readonly EditorClip[], endMs: number): MainSegment[] {
  const segments: MainSegment[] = []
  const add = (clip: EditorClip | null, fromMs: number, toMs: number) =>
    segments.push({ clip, fromMs, toMs, transition: null })

  let coveredMs = 0
  for (const clip of clips) {
    if (clipEndMs(clip) <= coveredMs) continue
    const last = segments.at(-1)
    let fromMs = Math.max(clip.startMs, coveredMs)
    if (fromMs - coveredMs > CUT_TOLERANCE_MS) add(null, coveredMs, fromMs)
    else if (last) last.toMs = fromMs
    else fromMs = 0
    add(clip, fromMs, clipEndMs(clip))
    coveredMs = clipEndMs(clip)
  }
  if (endMs > coveredMs || segments.length === 0) add(null, coveredMs, Math.max(endMs, coveredMs + 1))

  let freeFromMs = 0
  for (const [i, segment] of segments.entries()) {
    segment.transition = transitionInto(segment, segments[i + 1], freeFromMs)
    freeFromMs = segment.transition?.endMs ?? segment.toMs
  }
  return segments
}

function transitionInto(
  { clip, toMs }: MainSegment,
  next: MainSegment | undefined,
  freeFromMs: number,
): SegmentTransition | null {
  const window = clip && next?.clip && transitionWindow(clip, next.clip)
  if (!window || !Object.hasOwn(XFADE_NAMES, window.type)) return null
  const half = Math.max(SHORTEST_TRANSITION_MS, window.durationMs) / 2
  return {
    name: XFADE_NAMES[window.type] ?? 'fade',
    startMs: Math.max(freeFromMs, toMs - half),
    endMs: Math.min(next.toMs, toMs + half),
  }
}

import { NO_LENGTH_LIMIT } from '../model/media'
import { clamp, times } from '../model/numbers'
import { sourceLengthMs, sourceOffsetAt, speedAt } from '../model/timing/speed'
import type { EditorClip } from '../model/types'

/** A stretch of a clip's own time. A transition shows a clip before its start and after its end. */
export interface ClipStretch {
  fromMs: number
  toMs: number
}

/**
 * The time in its source that a clip plays at a time of its own. Outside of the clip the source runs on at
 * the speed that it has there, so the answer can lie outside the source too.
 */
export function sourceMsAt(clip: EditorClip, clipMs: number): number {
  const { speed = 1, speedCurve, durationMs, inMs, reversed } = clip
  const outsideMs = clipMs - clamp(clipMs, 0, durationMs)
  const speedThere = speedCurve ? speedAt(speedCurve, clipMs / Math.max(1, durationMs)) : speed
  const played = sourceOffsetAt(clip, clipMs) + outsideMs * speedThere
  return inMs + (reversed ? sourceLengthMs(clip) - played : played)
}

/** The part of the source that there is to play. Of a source of unknown length that is what the clip shows. */
export function sourceEndMs(clip: EditorClip): number {
  const { srcDurationMs, inMs } = clip
  const known = srcDurationMs && srcDurationMs < NO_LENGTH_LIMIT
  return known ? srcDurationMs : inMs + sourceLengthMs(clip)
}

const SHORTEST_STEP_MS = 40
const MOST_STEPS = 960

/** A speed curve as straight pieces: where the source stands at times of the clip, in clip order. */
export function speedSteps(
  clip: EditorClip,
  { fromMs, toMs }: ClipStretch,
): { clipMs: number; sourceMs: number }[] {
  const count = clamp(Math.ceil((toMs - fromMs) / SHORTEST_STEP_MS), 1, MOST_STEPS)
  return times(count + 1, i => {
    const clipMs = fromMs + ((toMs - fromMs) * i) / count
    return { clipMs, sourceMs: sourceMsAt(clip, clipMs) }
  })
}

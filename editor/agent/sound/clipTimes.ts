import { clipEndMs } from '../../model/media'
import { clipMeanSpeed, sourceOffsetAt, sourceSpanMs } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'

type PlayedClip = Pick<EditorClip, 'startMs' | 'durationMs' | 'inMs' | 'speed' | 'speedCurve' | 'reversed'>

const SEARCH_STEPS = 24

/** When on the timeline a moment of a clip's source is heard. Beyond the part that plays, where it would be. */
export function sourceToTimeline(clip: PlayedClip, sourceMs: number): number {
  const { startMs, durationMs, inMs, speedCurve, reversed } = clip
  const span = sourceSpanMs(clip)
  const offset = reversed ? inMs + span - sourceMs : sourceMs - inMs
  const isPlayed = offset > 0 && offset < span
  if (!speedCurve || !isPlayed) return Math.round(startMs + offset / clipMeanSpeed(clip))
  let fromMs = 0
  let toMs = durationMs
  for (let step = 0; step < SEARCH_STEPS; step++) {
    const middleMs = (fromMs + toMs) / 2
    if (sourceOffsetAt(clip, middleMs) < offset) fromMs = middleMs
    else toMs = middleMs
  }
  return Math.round(startMs + toMs)
}

/** The times within a clip, with a millisecond to spare. */
export function withinClip(
  clip: Pick<EditorClip, 'startMs' | 'durationMs'>,
  times: readonly number[],
): number[] {
  return times.filter(ms => ms >= clip.startMs - 1 && ms <= clipEndMs(clip) + 1)
}

import { sourceOffsetAt, sourceTimeAt, speedAt } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'

type Timed = Pick<EditorClip, 'inMs' | 'durationMs' | 'speed' | 'speedCurve' | 'reversed'>

export function rateAt({ speedCurve, speed = 1, durationMs }: Timed, clipMs: number): number {
  return speedCurve ? speedAt(speedCurve, clipMs / Math.max(1, durationMs)) : speed
}

/**
 * The second of its source that a clip shows at a time of its own. A transition shows a clip before its start
 * and after its end; the source then runs on at the speed it has there, so the answer may lie outside it.
 */
export function sourceSeconds(clip: Timed, clipMs: number, direction: 'as played' | 'forwards'): number {
  const backwards = direction === 'as played' && clip.reversed
  const played = backwards ? sourceTimeAt(clip, clipMs) : sourceOffsetAt(clip, clipMs)
  const outsideMs = clipMs < 0 ? clipMs : Math.max(0, clipMs - clip.durationMs)
  const beyond = outsideMs === 0 ? 0 : outsideMs * rateAt(clip, clipMs)
  return (clip.inMs + played + (backwards ? -beyond : beyond)) / 1000
}

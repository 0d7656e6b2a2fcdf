import { num } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import { speedSteps } from '../sourceTime'
import type { TimeSpan } from './soundLanes'

/** A stretch of a clip whose sound can be played at one speed. */
interface SpeedRun extends TimeSpan {
  speed: number
}

/** Between runs the sound may be ahead of its picture, or behind it, by this much. */
const RUN_TOLERANCE_MS = 3

/**
 * A clip's speeds, as few as do. FFmpeg's tempo filter can change its speed on the way, but loses its place each time:
 * along a curve that adds up to half a second.
 */
export function speedRuns(clip: EditorClip, stretch: TimeSpan): SpeedRun[] {
  const { speed = 1, speedCurve } = clip
  if (!speedCurve) return [{ ...stretch, speed }]

  const steps = speedSteps(clip, stretch)
  const runs: SpeedRun[] = []
  let start = 0
  for (let end = 1; end < steps.length; end++) {
    const [from, to, next] = [steps[start], steps[end], steps[end + 1]]
    if (!from || !to) break
    const speedTo = (last: typeof from) =>
      Math.abs(last.sourceMs - from.sourceMs) / Math.max(1e-3, last.clipMs - from.clipMs)
    const fits = (last: typeof from) =>
      steps.slice(start, end + 1).every(({ clipMs, sourceMs }) => {
        const playedMs = Math.abs(sourceMs - from.sourceMs) / Math.max(0.01, speedTo(last))
        return Math.abs(playedMs - (clipMs - from.clipMs)) <= RUN_TOLERANCE_MS
      })
    if (next && fits(next)) continue
    runs.push({ fromMs: from.clipMs, toMs: to.clipMs, speed: speedTo(to) })
    start = end
  }
  return runs
}

/** At half the rate the filter works with shorter pieces, which keep slow and very fast sound in its place. */
const inShortPieces = (tempo: number) => ['asetrate=24000', `atempo=${num(tempo, 6)}`, 'asetrate=48000']

/** Plays sound faster or slower without changing its pitch. The filter does it well only from half to double speed. */
export function tempoFilters(speed: number): string[] {
  if (speed === 1) return []
  if (speed < 0.5) return [...inShortPieces(0.5), ...inShortPieces(speed * 2)]
  if (speed > 2) return [...inShortPieces(2), ...inShortPieces(speed / 2)]
  return speed < 1 ? inShortPieces(speed) : [`atempo=${num(speed, 6)}`]
}

/** How much too early that sound comes, as measured with FFmpeg 5.1: up to half of a piece. */
export function earlyByMs(speed: number): number {
  if (speed === 1) return 0
  if (speed < 0.5) return 9.9 / speed
  if (speed < 1) return 8.5 / speed - 2
  return speed > 2 ? 10 : 8 / speed + 8
}

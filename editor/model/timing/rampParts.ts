import { clamp, lerp, times } from '../numbers'
import type { EditorClip, SpeedCurve } from '../types'
import { normalizeSpeedCurve, sourceLengthMs, sourceOffsetAt, speedAt } from './speed'

/** Points along a smooth ramp that make a piece of it straight enough not to tell. */
const SMOOTH_STEPS = 24

/** Clips are as long as whole milliseconds and pieces of a ramp nearly exact: what is all there again may lack this. */
const ROUNDED_MS = 5

type Ramped = Pick<EditorClip, 'durationMs'> & { speedCurve: SpeedCurve }

/**
 * The ramp of a part of a clip, between two of its times. The part may reach beyond the clip, where what an earlier cut
 * took off comes back; beyond the whole ramp its first and last speeds go on.
 */
export function rampOfPart({ speedCurve, durationMs }: Ramped, fromMs: number, toMs: number): SpeedCurve {
  if (fromMs === 0 && toMs === durationMs) return speedCurve
  const { points, smooth, whole = { points, smooth, from: 0, to: 1 } } = speedCurve
  const start = lerp(whole.from, whole.to, fromMs / durationMs)
  const end = lerp(whole.from, whole.to, toMs / durationMs)
  const ramp = normalizeSpeedCurve(whole)
  const rounded = (ROUNDED_MS * (whole.to - whole.from)) / durationMs
  if (Math.abs(start) < rounded && Math.abs(end - 1) < rounded) return ramp

  const [first, last] = [clamp(start, 0, 1), clamp(end, 0, 1)]
  const inside = ramp.points.map(({ atPct }) => atPct).filter(atPct => atPct > start && atPct < end)
  // A piece of a smooth stretch does not start and end at rest, so it is drawn with straight lines.
  const between = ramp.smooth ? times(SMOOTH_STEPS - 1, i => lerp(first, last, (i + 1) / SMOOTH_STEPS)) : []
  const places = [...new Set([start, ...inside, ...between, end])].sort((a, b) => a - b)
  const part = places.map(atPct => ({ atPct: (atPct - start) / (end - start), speed: speedAt(ramp, atPct) }))
  return { ...normalizeSpeedCurve({ points: part, smooth: false }), whole: { ...ramp, from: start, to: end } }
}

type Played = Pick<EditorClip, 'durationMs' | 'speed' | 'speedCurve'>

/** Source that a clip plays until one of its times, which may lie before its start or after its end. */
export function sourceUntil(clip: Played, clipMs: number): number {
  const { durationMs, speedCurve, speed } = clip
  if (!speedCurve) return clipMs * (speed ?? 1)
  const between = (fromMs: number, toMs: number) =>
    sourceLengthMs({
      durationMs: toMs - fromMs,
      speedCurve: rampOfPart({ speedCurve, durationMs }, fromMs, toMs),
    })
  if (clipMs < 0) return -between(clipMs, 0)
  if (clipMs > durationMs) return sourceLengthMs(clip) + between(durationMs, clipMs)
  return sourceOffsetAt(clip, clipMs)
}

/** How much of a wanted growth at an edge the source that is left there allows. */
export function growthWithin(
  clip: Played,
  edge: 'start' | 'end',
  sourceMs: number,
  wantedMs: number,
): number {
  const { durationMs, speed = 1, speedCurve } = clip
  if (!speedCurve) return Math.min(wantedMs, sourceMs / speed)
  const needed = (growthMs: number) =>
    edge === 'start'
      ? -sourceUntil(clip, -growthMs)
      : sourceUntil(clip, durationMs + growthMs) - sourceLengthMs(clip)
  if (wantedMs <= 0 || needed(wantedMs) <= sourceMs) return wantedMs
  let fitsMs = 0
  let tooLongMs = wantedMs
  while (tooLongMs - fitsMs > 0.1) {
    const middleMs = (fitsMs + tooLongMs) / 2
    if (needed(middleMs) <= sourceMs) fitsMs = middleMs
    else tooLongMs = middleMs
  }
  return fitsMs
}

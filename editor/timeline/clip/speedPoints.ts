import { clamp, lerp } from '../../model/numbers'
import { normalizeSpeedCurve, sliderToSpeed, speedAt } from '../../model/timing/speed'
import type { SpeedCurve } from '../../model/types'

/** Points never come nearer to each other than this part of the clip. */
const MIN_DISTANCE = 0.02

/** How far the speed between two points may be off, before a third one between them is worth its place. */
const MAX_DEVIATION = 0.1

/**
 * A curve by the points that a person shapes it with. What a cut leaves of a smooth ramp is drawn with many short lines;
 * here it has the ramp's own points again, and one more where a stretch was cut so deep that it would bend differently.
 */
export function withOwnPoints(curve: SpeedCurve): SpeedCurve {
  const { whole } = curve
  if (!whole?.smooth) return normalizeSpeedCurve(curve)
  const { from, to } = whole
  const own = whole.points
    .map(({ atPct }) => (atPct - from) / (to - from))
    .filter(atPct => atPct > MIN_DISTANCE && atPct < 1 - MIN_DISTANCE)
  const onLine = (atPct: number) => ({ atPct, speed: speedAt(whole, lerp(from, to, atPct)) })
  const points = [0, ...own, 1].map(onLine).flatMap((point, i, all) => {
    const next = all[i + 1] ?? point
    const middle = onLine((point.atPct + next.atPct) / 2)
    const smoothSpeed = (point.speed + next.speed) / 2
    return Math.abs(smoothSpeed / middle.speed - 1) > MAX_DEVIATION ? [point, middle] : [point]
  })
  return normalizeSpeedCurve({ points, smooth: true })
}

/** Adds a point on the line, which keeps its shape. */
export function withPointAt(
  curve: SpeedCurve,
  atPct: number,
  speed = speedAt(curve, atPct),
): { curve: SpeedCurve; index: number } {
  const added = normalizeSpeedCurve({ ...curve, points: [...curve.points, { atPct, speed }] })
  const distances = added.points.map(point => Math.abs(point.atPct - atPct))
  return { curve: added, index: distances.indexOf(Math.min(...distances)) }
}

export function isEndPoint(curve: SpeedCurve, index: number): boolean {
  return index <= 0 || index >= curve.points.length - 1
}

/** Moves a point to a place on the clip, both axes from 0 to 1 with 0 at the top; ends only move up and down. */
export function withPointMoved(curve: SpeedCurve, index: number, x: number, y: number): SpeedCurve {
  const speed = sliderToSpeed(1 - clamp(y, 0, 1))
  const before = curve.points[index - 1]
  const after = curve.points[index + 1]
  const points = curve.points.map((point, i) => {
    if (i !== index) return point
    if (!before || !after) return { ...point, speed }
    return { speed, atPct: clamp(clamp(x, 0, 1), before.atPct + MIN_DISTANCE, after.atPct - MIN_DISTANCE) }
  })
  return normalizeSpeedCurve({ ...curve, points })
}

export function withoutPoint(curve: SpeedCurve, index: number): SpeedCurve {
  return normalizeSpeedCurve({ ...curve, points: curve.points.filter((_, i) => i !== index) })
}

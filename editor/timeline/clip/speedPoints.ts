import { clamp } from '../../model/numbers'
import { normalizeSpeedCurve, sliderToSpeed, speedAt } from '../../model/timing/speed'
import type { SpeedCurve } from '../../model/types'

/** Points never come nearer to each other than this part of the clip. */
const MIN_DISTANCE = 0.02

/** Adds a point on the line, which keeps its shape. */
export function withPointAt(curve: SpeedCurve, atPct: number): { curve: SpeedCurve; index: number } {
  const added = normalizeSpeedCurve({
    ...curve,
    points: [...curve.points, { atPct, speed: speedAt(curve, atPct) }],
  })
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

/*
 * Turns the points of a tone curve into values and into an SVG path. evalCurve and curvePath both
 * normalize the points first, because valueAt takes for granted that they are sorted and span 0 to
 * 1. Between two neighbours the value follows a smoothstep.
 */
import { clamp, lerp, smoothstep } from '../numbers'
import { sampledPath } from '../svgPath'
import type { CurvePoint, GradeCurves } from '../types'

const identity = (): CurvePoint[] => [
  { x: 0, y: 0 },
  { x: 1, y: 1 },
]

export function identityCurves(): GradeCurves {
  return { master: identity(), r: identity(), g: identity(), b: identity() }
}

export function isIdentityCurve(points: readonly CurvePoint[]): boolean {
  const near = (point: CurvePoint | undefined, at: number) =>
    point !== undefined && Math.abs(point.x - at) <= 1e-6 && Math.abs(point.y - at) <= 1e-6
  return points.length === 2 && near(points[0], 0) && near(points[1], 1)
}

/** Sorted points that reach from 0 to 1; of points at the same place the last counts. */
export function normalizeCurvePoints(points: readonly CurvePoint[]): CurvePoint[] {
  const sorted = points
    .map(({ x, y }) => ({ x: clamp(x, 0, 1), y: clamp(y, 0, 1) }))
    .sort((a, b) => a.x - b.x)
  const first = sorted[0]
  const last = sorted.at(-1)
  if (!first || !last) return identity()
  // The outer heights carry on to the edges: a lone point (0.5, 0.8) becomes a level line at 0.8.
  if (first.x > 0) sorted.unshift({ x: 0, y: first.y })
  if (last.x < 1) sorted.push({ x: 1, y: last.y })

  const kept: CurvePoint[] = []
  for (const point of sorted) {
    const before = kept.at(-1)
    // The sort keeps the given order of equal x, so dropping the earlier point lets the last given
    // one win.
    if (before && point.x - before.x <= 1e-4) kept.pop()
    kept.push(point)
  }
  return kept
}

function valueAt(points: readonly CurvePoint[], input: number): number {
  const x = clamp(input, 0, 1)
  // Starts at 1 so that even x = 0 has a left neighbour. Between (0.2, 0.4) and (0.6, 0.8), x =
  // 0.4 is halfway and gives 0.6.
  const right = points.findIndex((point, i) => i > 0 && point.x >= x)
  const b = points[right]
  const a = points[right - 1]
  if (!a || !b) return points.at(-1)?.y ?? x
  return b.x <= a.x ? b.y : lerp(a.y, b.y, smoothstep((x - a.x) / (b.x - a.x)))
}

/** The curve runs through every point and is level there. */
export function evalCurve(points: readonly CurvePoint[], x: number): number {
  return valueAt(normalizeCurvePoints(points), x)
}

export function curvePath(points: readonly CurvePoint[], width: number, height: number): string {
  const curve = normalizeCurvePoints(points)
  // SVG's y grows downwards, hence 1 minus the value.
  return sampledPath(40, x => [x * width, (1 - valueAt(curve, x)) * height])
}

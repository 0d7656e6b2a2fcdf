import { evalCurve, identityCurves, isIdentityCurve, normalizeCurvePoints } from '../../model/look/toneCurve'
import { clamp } from '../../model/numbers'
import type { CurvePoint, GradeCurves } from '../../model/types'

/** A dragged point keeps this distance from its neighbours. */
const MIN_GAP = 0.02
const SAME_PLACE = 1e-4

export function copyCurves(curves: GradeCurves | undefined): GradeCurves {
  const { master, r, g, b } = curves ?? identityCurves()
  const copy = (points: readonly CurvePoint[]) => points.map(point => ({ ...point }))
  return { master: copy(master), r: copy(r), g: copy(g), b: copy(b) }
}

export const isEndPoint = (points: readonly CurvePoint[], index: number) =>
  index <= 0 || index >= points.length - 1

/** Adds a point on the curve, so that its shape stays. `index` is that of the point now at that place. */
export function addPoint(points: readonly CurvePoint[], at: number): { points: CurvePoint[]; index: number } {
  const x = clamp(at, 0, 1)
  const y = isIdentityCurve(points) ? x : evalCurve(points, x) // an untouched curve changes nothing
  const added = normalizeCurvePoints([...points, { x, y }])
  return { points: added, index: added.findIndex(point => Math.abs(point.x - x) <= SAME_PLACE) }
}

/** End points move up and down only. */
export function movePoint(points: readonly CurvePoint[], index: number, to: CurvePoint): CurvePoint[] {
  const y = clamp(to.y, 0, 1)
  const before = points[index - 1]
  const after = points[index + 1]
  return points.map((point, i) => {
    if (i !== index) return { ...point }
    if (!before || !after) return { x: point.x, y }
    const x = Math.min(Math.max(clamp(to.x, 0, 1), before.x + MIN_GAP), after.x - MIN_GAP)
    return { x, y }
  })
}

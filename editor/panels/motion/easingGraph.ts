import { applyEasing, EASING_BEZIERS, EASING_OPTIONS, sampleCustomEasing } from '../../model/motion/easing'
import { clamp, roundTo, times } from '../../model/numbers'
import type { Easing, EasingCurve } from '../../model/types'

/** The drawing of the picker, in its own units. */
export const GRAPH = { width: 200, height: 120, margin: 12 }
const innerWidth = GRAPH.width - 2 * GRAPH.margin
const innerHeight = GRAPH.height - 2 * GRAPH.margin

/** A curve's handle: its first or its second control point. */
export type Handle = 1 | 2

const SMOOTH = EASING_BEZIERS['ease-in-out']

const polyline = (points: readonly (readonly [x: number, y: number])[]) =>
  `M${points.map(([x, y]) => `${roundTo(x, 1)} ${roundTo(y, 1)}`).join('L')}`

export function graphPoint(t: number, value: number): [x: number, y: number] {
  return [GRAPH.margin + innerWidth * t, GRAPH.height - GRAPH.margin - innerHeight * value]
}

export function easingGraphPath({ easing, curve }: Easing): string {
  if (easing !== 'custom' || !curve) {
    return polyline(times(49, i => graphPoint(i / 48, applyEasing(easing, i / 48))))
  }
  const table = sampleCustomEasing(curve)
  return polyline(times(table.length / 2, i => graphPoint(table[2 * i] ?? 0, table[2 * i + 1] ?? 0)))
}

/** The small picture of an easing, in a box of 24 by 14. */
export function easeIconPath({ easing, curve }: Easing): string {
  return polyline(times(13, i => [1 + (22 * i) / 12, 13 - 12 * applyEasing(easing, i / 12, curve)]))
}

export function easingLabel(easing: Easing['easing'] | undefined): string {
  if (easing === 'custom') return 'Custom'
  const key = easing ?? 'linear'
  return EASING_OPTIONS.find(option => option.key === key)?.label ?? key
}

/** Where a pointer is on the graph: time and value, each within 0..1. */
export function pointerToGraph(
  box: DOMRect,
  { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
): { t: number; v: number } {
  if (!box.width || !box.height) return { t: 0, v: 0 }
  const x = ((clientX - box.left) / box.width) * GRAPH.width
  const y = ((clientY - box.top) / box.height) * GRAPH.height
  return {
    t: clamp((x - GRAPH.margin) / innerWidth, 0, 1),
    v: clamp((GRAPH.height - GRAPH.margin - y) / innerHeight, 0, 1),
  }
}

/** What a custom curve starts from when another easing was chosen before. */
export function startingCurve({ easing, curve }: Easing): EasingCurve {
  return curve ?? EASING_BEZIERS[easing] ?? SMOOTH
}

export function withHandle(
  curve: EasingCurve | undefined,
  handle: Handle,
  { t, v }: { t: number; v: number },
): EasingCurve {
  const base = curve ?? SMOOTH
  return handle === 1 ? { ...base, x1: t, y1: v } : { ...base, x2: t, y2: v }
}

export function nearestHandle({ x1, y1, x2, y2 }: EasingCurve, { t, v }: { t: number; v: number }): Handle {
  return Math.hypot(t - x1, v - y1) <= Math.hypot(t - x2, v - y2) ? 1 : 2
}

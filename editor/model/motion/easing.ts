/*
 * Maps plain progress to eased progress, once as a number and once as an FFmpeg expression.
 * applyEasing and easingExpr hold the same formulas and have to change together, or the two would
 * move differently. For custom curves both go through sampleCustomEasing, which turns a Bézier
 * curve into a shared table; evalCustomEasing and easingCurveExpr then run straight lines between
 * its points.
 */
import { clamp, num, roundTo, smoothstep, times } from '../numbers'
import type { Easing, EasingCurve, EasingName } from '../types'

/** The picker's rows; it adds "custom" itself. */
export const EASING_OPTIONS: readonly { key: EasingName; label: string; hint: string }[] = [
  { key: 'linear', label: 'Linear', hint: 'The same speed all the way' },
  { key: 'ease-in', label: 'Slow → fast', hint: 'Starts gently, arrives quickly' },
  { key: 'ease-out', label: 'Fast → slow', hint: 'Leaves quickly, settles gently' },
  { key: 'ease-in-out', label: 'Smooth', hint: 'Gentle at both ends' },
  { key: 'hold', label: 'Sudden', hint: 'Stays put, then cuts at the next keyframe' },
]

const SMOOTH_CURVE: EasingCurve = { x1: 0.5, y1: 0, x2: 0.5, y2: 1 }

/** Where a custom curve starts from when a named easing is opened for editing. */
export const EASING_BEZIERS: Readonly<Record<EasingName, EasingCurve>> = {
  linear: { x1: 0.25, y1: 0.25, x2: 0.75, y2: 0.75 },
  'ease-in': { x1: 0.55, y1: 0, x2: 0.85, y2: 0.55 },
  'ease-out': { x1: 0.15, y1: 0.45, x2: 0.45, y2: 1 },
  'ease-in-out': SMOOTH_CURVE,
  hold: SMOOTH_CURVE,
  custom: SMOOTH_CURVE,
}

export const EASING_SAMPLE_STEPS = 32

/** The x and y of 33 points in a row: x never falls, the ends are exactly (0, 0) and (1, 1). */
export type EasingTable = readonly number[]

/**
 * Keyed by the rounded curve and handed out without copying, so a change to one table would reach
 * everyone who holds it.
 */
const tables = new Map<string, EasingTable>()

export function normalizeBezier(curve: EasingCurve): EasingCurve {
  // NaN and infinities become 0. With three decimals, 0.3333 and 0.333 share one table.
  const tidy = (value: number) => (Number.isFinite(value) ? roundTo(clamp(value, 0, 1), 3) : 0)
  return { x1: tidy(curve.x1), y1: tidy(curve.y1), x2: tidy(curve.x2), y2: tidy(curve.y2) }
}

/**
 * The curve runs from (0, 0) to (1, 1), so its start adds nothing and its end just s³. s is the
 * curve's parameter, not its x: on SMOOTH_CURVE, s = 0.25 gives x 0.296875 and y 0.15625.
 */
export function bezierPoint(curve: EasingCurve, s: number): { x: number; y: number } {
  const u = 1 - s
  const first = 3 * u * u * s
  const second = 3 * u * s * s
  const last = s * s * s
  return { x: first * curve.x1 + second * curve.x2 + last, y: first * curve.y1 + second * curve.y2 + last }
}

/** The curve as a table. The same curve always gets the same, shared list. */
export function sampleCustomEasing(curve: EasingCurve): EasingTable {
  const tidy = normalizeBezier(curve)
  const key = `${tidy.x1},${tidy.y1},${tidy.x2},${tidy.y2}`
  const known = tables.get(key)
  if (known) return known

  let reachedX = 0
  const table = times(EASING_SAMPLE_STEPS + 1, step => {
    if (step === 0) return [0, 0]
    if (step === EASING_SAMPLE_STEPS) return [1, 1]
    const { x, y } = bezierPoint(tidy, step / EASING_SAMPLE_STEPS)
    // Rounding must not let x fall, as the search in evalCustomEasing relies on the order.
    reachedX = Math.max(reachedX, roundTo(clamp(x, 0, 1), 5))
    return [reachedX, roundTo(clamp(y, 0, 1), 5)]
  }).flat()
  tables.set(key, table)
  return table
}

interface TableSegment {
  x0: number
  y0: number
  x1: number
  y1: number
}

function segmentsOf(table: EasingTable): TableSegment[] {
  return times(Math.max(0, table.length / 2 - 1), i => {
    // Neighbouring segments share a point, so 33 points make 32 segments.
    const [x0 = 0, y0 = 0, x1 = 1, y1 = 1] = table.slice(i * 2, i * 2 + 4)
    return { x0, y0, x1, y1 }
  })
}

export function evalCustomEasing(table: EasingTable, t: number): number {
  if (table.length < 4) return 1
  const x = clamp(t, 0, 1)
  let right = 2
  // At a joint the segment to its right is taken, as lt() does in easingCurveExpr; the last
  // segment also takes x = 1.
  while (right < table.length - 2 && (table[right] ?? 1) <= x) right += 2
  const [x0 = 0, y0 = 0, x1 = 1, y1 = 1] = table.slice(right - 2, right + 2)
  // A vertical segment would divide by zero, so it answers the y of its right end.
  return x1 <= x0 ? y1 : y0 + (y1 - y0) * clamp((x - x0) / (x1 - x0), 0, 1)
}

/** `evalCustomEasing` as an FFmpeg expression of a progress that stays within 0..1. */
export function easingCurveExpr(table: EasingTable, progress: string): string {
  // Built from the end, so the last piece needs no condition and each earlier one wraps the rest.
  // With p as the progress, the table 0, 0, 0.5, 0.2, 1, 1 gives
  // if(lt(p,0.5),(0+0.2*((p)-0)/0.5),(0.2+0.8*((p)-0.5)/0.5)).
  return (
    segmentsOf(table).reduceRight((rest, { x0, y0, x1, y1 }) => {
      const piece =
        x1 <= x0
          ? num(y1, 5)
          : `(${num(y0, 5)}+${num(y1 - y0, 5)}*((${progress})-${num(x0, 5)})/${num(x1 - x0, 5)})`
      return rest === '' ? piece : `if(lt(${progress},${num(x1, 5)}),${piece},${rest})`
    }, '') || '1'
  )
}

/**
 * Unknown names, and "custom" without a curve, run linearly.
 */
export function applyEasing(easing: string | undefined, t: number, curve?: EasingCurve): number {
  const x = clamp(t, 0, 1)
  switch (easing) {
    case 'ease-in':
      return x * x
    case 'ease-out':
      return 1 - (1 - x) * (1 - x)
    case 'ease-in-out':
      return smoothstep(x)
    case 'hold':
      return x < 1 ? 0 : 1
    case 'custom':
      return curve ? evalCustomEasing(sampleCustomEasing(curve), x) : x
    default:
      return x
  }
}

/** `applyEasing` as an FFmpeg expression of a progress that is below 1; "hold" has not moved by then. */
export function easingExpr(
  easing: string | Easing | undefined,
  progress: string,
  curve?: EasingCurve,
): string {
  // A curve inside the object goes before the one passed beside it.
  if (typeof easing === 'object') return easingExpr(easing.easing, progress, easing.curve ?? curve)
  // The parentheses keep a progress such as a-b whole when it is multiplied.
  const x = `(${progress})`
  switch (easing) {
    case 'hold':
      return '0'
    case 'ease-in':
      return `${x}*${x}`
    case 'ease-out':
      return `(1-(1-${x})*(1-${x}))`
    case 'ease-in-out':
      return `${x}*${x}*(3-2*${x})`
    case 'custom':
      return curve ? easingCurveExpr(sampleCustomEasing(curve), progress) : x
    default:
      return x
  }
}

import { clamp, lerp } from '../numbers'
import type { Easing, EasingCurve } from '../types'
import { applyEasing, bezierPoint, normalizeBezier } from './easing'

/** How steep each easing is at a progress. */
const SLOPES: Partial<Record<string, (x: number) => number>> = {
  'ease-in': x => 2 * x,
  'ease-out': x => 2 * (1 - x),
  'ease-in-out': x => 6 * x * (1 - x),
}

/** Cuts an easing at a progress: both pieces together go the way that it went. */
export function splitEasing({ easing, curve }: Easing, at: number): [before: Easing, after: Easing] {
  if (easing === 'custom' && curve) {
    const [before, after] = splitCurve(curve, at)
    return [
      { easing, curve: before },
      { easing, curve: after },
    ]
  }
  const slopeAt = SLOPES[easing]
  if (!slopeAt) return [{ easing }, { easing }]
  const piece = (from: number, to: number): Easing => {
    const perRise = (to - from) / (applyEasing(easing, to) - applyEasing(easing, from)) / 3
    const y1 = slopeAt(from) * perRise
    const y2 = 1 - slopeAt(to) * perRise
    return { easing: 'custom', curve: normalizeBezier({ x1: 1 / 3, y1, x2: 2 / 3, y2 }) }
  }
  // The gentle end of a parabola has its own shape again.
  return [easing === 'ease-in' ? { easing } : piece(0, at), easing === 'ease-out' ? { easing } : piece(at, 1)]
}

interface Point {
  x: number
  y: number
}

/** De Casteljau's way to cut a Bézier curve in two. */
function splitCurve(curve: EasingCurve, at: number): [before: EasingCurve, after: EasingCurve] {
  const s = parameterAt(curve, at)
  const between = (a: Point, b: Point): Point => ({ x: lerp(a.x, b.x, s), y: lerp(a.y, b.y, s) })
  const start = { x: 0, y: 0 }
  const end = { x: 1, y: 1 }
  const first = { x: curve.x1, y: curve.y1 }
  const second = { x: curve.x2, y: curve.y2 }
  const middle = between(first, second)
  const a = between(start, first)
  const d = between(second, end)
  const b = between(a, middle)
  const c = between(middle, d)
  const cut = between(b, c)
  return [stretched(start, a, b, cut), stretched(cut, c, d, end)]
}

function parameterAt(curve: EasingCurve, x: number): number {
  let [low, high] = [0, 1]
  for (let i = 0; i < 30; i++) {
    const middle = (low + high) / 2
    if (bezierPoint(curve, middle).x < x) low = middle
    else high = middle
  }
  return (low + high) / 2
}

/** A piece of a curve, as one that again goes from (0, 0) to (1, 1). */
function stretched(from: Point, first: Point, second: Point, to: Point): EasingCurve {
  const part = (value: number, start: number, end: number) =>
    end - start < 1e-6 ? 0 : clamp((value - start) / (end - start), 0, 1)
  return normalizeBezier({
    x1: part(first.x, from.x, to.x),
    y1: part(first.y, from.y, to.y),
    x2: part(second.x, from.x, to.x),
    y2: part(second.y, from.y, to.y),
  })
}

/*
 * Samples, recolours, mixes and prints colour gradients. lerpGradient builds on gradientColorAt:
 * it samples both gradients at the union of their stop positions, so they may differ in number and
 * place of stops. Stops may arrive in any order, because sampling and CSS output sort them first.
 */
import { lerp, roundTo } from '../numbers'
import type { Gradient } from '../types'
import { mixColor } from './color'

type GradientOrNone = Gradient | null | undefined

/**
 * toSorted copies, so the caller's stops keep their order.
 */
const sortedStops = (gradient: Gradient) => gradient.stops.toSorted((a, b) => a.offset - b.offset)

export function gradientColorAt(gradient: Gradient, offset: number): string {
  const stops = sortedStops(gradient)
  // Past the last stop nothing is found and the last colour holds; at or before the first there is
  // no left neighbour, so the first colour holds.
  const next = stops.findIndex(stop => stop.offset >= offset)
  const b = next < 0 ? stops.at(-1) : stops[next]
  if (!b) return '#FFFFFF'
  const a = next > 0 ? stops[next - 1] : undefined
  if (!a) return b.color
  return mixColor(a.color, b.color, (offset - a.offset) / Math.max(1e-6, b.offset - a.offset)) ?? a.color
}

export function recolorGradient(color: string, gradient: Gradient): Gradient {
  return { ...gradient, stops: gradient.stops.map(({ offset }) => ({ offset, color })) }
}

/** Mixes two gradients stop by stop. One that has no partner stays until the end, or comes at the end. */
export function lerpGradient(from: GradientOrNone, to: GradientOrNone, t: number): Gradient | null {
  if (!from || !to || t <= 0 || t >= 1) return (t >= 1 ? to : from) ?? null
  // Rounding merges positions that nearly coincide, which would otherwise give two stops almost on
  // top of each other.
  const offsets = new Set([...from.stops, ...to.stops].map(stop => roundTo(stop.offset, 3)))
  // The type can't be mixed: it stays that of `from` and switches when t reaches 1.
  return {
    type: from.type,
    angleDeg: lerp(from.angleDeg, to.angleDeg, t),
    stops: [...offsets]
      .sort((a, b) => a - b)
      .map(offset => ({
        offset,
        color: mixColor(gradientColorAt(from, offset), gradientColorAt(to, offset), t) ?? '#FFFFFF',
      })),
  }
}

const percent = (offset: number) => `${(offset * 100).toFixed(1)}%`

/** The gradient as a CSS background; `placeOf` says where on its line an offset lies. */
export function gradientCss(gradient: Gradient, placeOf = percent): string {
  const stops = sortedStops(gradient)
    .map(({ color, offset }) => `${color} ${placeOf(offset)}`)
    .join(', ')
  if (gradient.type === 'radial') return `radial-gradient(circle, ${stops})`
  if (gradient.type === 'conic') return `conic-gradient(from ${gradient.angleDeg}deg, ${stops})`
  return `linear-gradient(${gradient.angleDeg}deg, ${stops})`
}

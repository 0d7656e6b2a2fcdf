/*
 * Edits a gradient without changing the one given: an edit hands back a new gradient, or the same
 * one when the number of stops forbids it. New gradients go through `withStops`, which copies the
 * stops, so presets and earlier gradients share no stop objects with the result. Stops are
 * addressed by their place in the array, which need not be their order by offset.
 */
import { gradientColorAt } from '../../model/look/gradient'
import { roundTo } from '../../model/numbers'
import type { Gradient } from '../../model/types'

export const MIN_STOPS = 2
export const MAX_STOPS = 5

type Stop = Gradient['stops'][number]

const stopsOf = (...stops: [offset: number, color: string][]): Stop[] =>
  stops.map(([offset, color]) => ({ offset, color }))

export const GRADIENT_PRESETS: readonly { name: string; stops: readonly Stop[] }[] = [
  { name: 'Sunset', stops: stopsOf([0, '#F76B15'], [1, '#E93D82']) },
  { name: 'Gold', stops: stopsOf([0, '#FFF3B0'], [0.5, '#F5B914'], [1, '#B8860B']) },
  { name: 'Ocean', stops: stopsOf([0, '#14B8A9'], [1, '#0D44E1']) },
  { name: 'Neon', stops: stopsOf([0, '#39FF14'], [1, '#00E5FF']) },
  { name: 'Candy', stops: stopsOf([0, '#FF6FD8'], [1, '#8E4EC6']) },
  { name: 'Fire', stops: stopsOf([0, '#FFD166'], [0.5, '#F76B15'], [1, '#E5484D']) },
  { name: 'Steel', stops: stopsOf([0, '#FFFFFF'], [0.5, '#9BA1A6'], [1, '#3A3F44']) },
  { name: 'Dusk', stops: stopsOf([0, '#3E63DD'], [1, '#0D0D14']) },
  { name: 'Glass', stops: stopsOf([0, '#FFFFFF73'], [1, '#FFFFFF0D']) },
  { name: 'Fade', stops: stopsOf([0, '#0D0D14CC'], [1, '#0D0D1400']) },
]

export const withStops = (gradient: Gradient, stops: readonly Stop[]): Gradient => ({
  ...gradient,
  stops: stops.map(stop => ({ ...stop })),
})

export const usualAngle = (type: Gradient['type']) => (type === 'conic' ? 0 : 90)

/** A first gradient starts in the colour that the fill had. */
export function gradientOfType(
  type: Gradient['type'],
  current: Gradient | null | undefined,
  baseColor: string,
): Gradient {
  // Only the type changes here: a gradient at 90 degrees that turns conic keeps its 90, and
  // `usualAngle` counts for a first gradient alone.
  if (current) return withStops({ ...current, type }, current.stops)
  const rest = GRADIENT_PRESETS[0]?.stops.slice(1) ?? []
  return withStops({ type, angleDeg: usualAngle(type), stops: [] }, [
    { offset: 0, color: baseColor },
    ...rest,
  ])
}

export function changeStop(gradient: Gradient, index: number, patch: Partial<Stop>): Gradient {
  return withStops(
    gradient,
    gradient.stops.map((stop, i) => (i === index ? { ...stop, ...patch } : stop)),
  )
}

export function removeStop(gradient: Gradient, index: number): Gradient {
  if (gradient.stops.length <= MIN_STOPS) return gradient
  return withStops(
    gradient,
    gradient.stops.filter((_, i) => i !== index),
  )
}

/** Puts a stop in the middle of the widest gap, in the colour that is there already. */
export function addGradientStop(gradient: Gradient): Gradient {
  if (gradient.stops.length >= MAX_STOPS) return gradient
  const stops = gradient.stops.toSorted((a, b) => a.offset - b.offset)
  const gaps = stops.slice(1).map((stop, i) => {
    const from = stops[i]?.offset ?? 0
    return { from, width: stop.offset - from }
  })
  const widest = Math.max(...gaps.map(gap => gap.width))
  // Of equal gaps the first wins: offsets 0, 0.5 and 1 give a new stop at 0.25. With fewer than
  // two stops there is no gap, `widest` is -Infinity, and the range from 0 to 1 takes its place,
  // so the stop lands at 0.5.
  const gap = gaps.find(({ width }) => width === widest) ?? { from: 0, width: 1 }
  const offset = roundTo(gap.from + gap.width / 2, 2)
  // The new stop goes last although its offset lies between others: 0 and 1 become 0, 1 and 0.5.
  return withStops(gradient, [...stops, { offset, color: gradientColorAt(gradient, offset) }])
}

/**
 * Order counts, and colours are compared as text, so '#fff' and '#FFF' differ.
 */
export function sameStops(gradient: Gradient, stops: readonly Stop[]): boolean {
  return (
    gradient.stops.length === stops.length &&
    gradient.stops.every(({ offset, color }, i) => stops[i]?.offset === offset && stops[i].color === color)
  )
}

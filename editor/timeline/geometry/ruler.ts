import { clockLabel } from '../../model/time'

export interface RulerTick {
  ms: number
  /** Only the major ticks have one. */
  label: string | null
}

/** Spacing of the ticks by zoom, closest first. */
const SPACINGS = [
  { fromZoom: 120, majorMs: 1000, minorMs: 250 },
  { fromZoom: 60, majorMs: 1000, minorMs: 500 },
  { fromZoom: 30, majorMs: 2000, minorMs: 1000 },
  { fromZoom: 15, majorMs: 5000, minorMs: 1000 },
  { fromZoom: 0, majorMs: 10_000, minorMs: 5000 },
] as const

type TickSpacing = (typeof SPACINGS)[number]

export function tickSpacing(pxPerSec: number): TickSpacing {
  return SPACINGS.find(({ fromZoom }) => pxPerSec >= fromZoom) ?? SPACINGS[4]
}

/** The ticks of a stretch of time, both ends included. */
export function rulerTicks(fromMs: number, toMs: number, { majorMs, minorMs }: TickSpacing): RulerTick[] {
  const ticks: RulerTick[] = []
  for (let ms = Math.max(0, Math.floor(fromMs / minorMs) * minorMs); ms <= toMs; ms += minorMs) {
    ticks.push({ ms, label: ms % majorMs === 0 ? clockLabel(ms).slice(0, 5) : null })
  }
  return ticks
}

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
  { fromZoom: 5, majorMs: 10_000, minorMs: 5000 },
  { fromZoom: 1.6, majorMs: 30_000, minorMs: 10_000 },
  { fromZoom: 0.8, majorMs: 60_000, minorMs: 30_000 },
  { fromZoom: 0.16, majorMs: 300_000, minorMs: 60_000 },
  { fromZoom: 0, majorMs: 1_800_000, minorMs: 300_000 },
] as const

type TickSpacing = (typeof SPACINGS)[number]

export function tickSpacing(pxPerSec: number): TickSpacing {
  return SPACINGS.find(({ fromZoom }) => pxPerSec >= fromZoom) ?? SPACINGS[8]
}

const withoutTenths = (ms: number) => clockLabel(ms).slice(0, -2)

/** The ticks of a stretch of time, both ends included. */
export function rulerTicks(fromMs: number, toMs: number, { majorMs, minorMs }: TickSpacing): RulerTick[] {
  const ticks: RulerTick[] = []
  for (let ms = Math.max(0, Math.floor(fromMs / minorMs) * minorMs); ms <= toMs; ms += minorMs) {
    ticks.push({ ms, label: ms % majorMs === 0 ? withoutTenths(ms) : null })
  }
  return ticks
}

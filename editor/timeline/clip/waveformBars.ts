import { sourceTimeAt } from '../../model/timing/speed'
import type { ShownSource } from './thumbStrip'

const BAR_SLOT_PX = 3
const BAR_PART = 0.62
const HEIGHT_PART = 0.92
/** What arithmetic may leave beyond the edge of a bar. */
const DUST = 1e-6

/** The stretch of a clip to draw, in pixels from the clip's start. */
export interface Stretch {
  from: number
  to: number
  /** Width of the whole clip. */
  width: number
}

export interface Bar {
  /** In pixels from the clip's start. */
  middle: number
  /** The loudest moment under the bar, from 0 to 1. */
  peak: number
}

/** The bars of a stretch of a clip. */
export function waveformBars(peaks: readonly number[], source: ShownSource, stretch: Stretch): Bar[] {
  const { from, to, width } = stretch
  const count = Math.max(1, Math.floor(width / BAR_SLOT_PX))
  const slot = width / count
  const { durationMs, inMs, srcDurationMs } = source
  const sourceMs = srcDurationMs && srcDurationMs < Number.MAX_SAFE_INTEGER ? srcDurationMs : durationMs
  const peakAt = (bar: number) =>
    ((inMs + sourceTimeAt(source, (bar / count) * durationMs)) / sourceMs) * peaks.length

  const bars: Bar[] = []
  const last = Math.min(count, Math.ceil(to / slot))
  let edge = peakAt(Math.floor(from / slot))
  for (let k = Math.floor(from / slot); k < last; k++) {
    const nextEdge = peakAt(k + 1)
    const [first, end] = edge < nextEdge ? [edge, nextEdge] : [nextEdge, edge] // backwards in reversed clips
    let peak = 0
    const at = Math.floor(first + DUST)
    for (let i = at; i < Math.max(at + 1, end - DUST); i++) {
      peak = Math.max(peak, peaks[i] ?? 0)
    }
    bars.push({ middle: (k + 0.5) * slot, peak })
    edge = nextEdge
  }
  return bars
}

/**
 * The bars as an SVG path, each from the bottom up. The browser draws it with the tile it lies in, while it would
 * keep a layer for each of hundreds of canvases, and pictures have to be packed and unpacked.
 */
export function waveformPath(bars: readonly Bar[], from: number, heightPx: number): string {
  const barWidth = BAR_SLOT_PX * BAR_PART
  return bars
    .filter(({ peak }) => peak > 0)
    .map(({ middle, peak }) => {
      const left = (middle - from - barWidth / 2).toFixed(2)
      const top = (heightPx * (1 - Math.min(1, peak * HEIGHT_PART))).toFixed(1)
      return `M${left} ${heightPx}V${top}h${barWidth}V${heightPx}`
    })
    .join('')
}

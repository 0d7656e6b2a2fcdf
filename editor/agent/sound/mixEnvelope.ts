import { sourceTimeAt } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'

/** The decoded sound of a clip and how the timeline plays it. */
export interface EnvelopeSource
  extends
    Pick<EditorClip, 'startMs' | 'durationMs' | 'inMs' | 'speedCurve' | 'reversed'>,
    Partial<Pick<EditorClip, 'speed' | 'volume'>> {
  samples: Float32Array
  sampleRate: number
}

/** Enough samples of a column to find its peak. */
const READS_PER_COLUMN = 256

/** The loudest of several clips in equal columns over a stretch of the timeline; the greatest peak is 1. */
export function mixEnvelope(
  sources: readonly EnvelopeSource[],
  fromMs: number,
  toMs: number,
  columns: number,
): Float32Array {
  const peaks = new Float32Array(Math.max(1, Math.round(columns)))
  if (toMs <= fromMs) return peaks
  for (const source of sources) addPeaks(source, fromMs, (toMs - fromMs) / peaks.length, peaks)
  const greatest = peaks.reduce((a, b) => Math.max(a, b), 0)
  return greatest > 0 ? peaks.map(peak => peak / greatest) : peaks
}

function addPeaks(source: EnvelopeSource, fromMs: number, columnMs: number, peaks: Float32Array): void {
  const { startMs, durationMs, inMs, volume = 1, samples, sampleRate } = source
  if (volume <= 0 || samples.length === 0 || !(sampleRate > 0)) return
  const played = { ...source, speed: source.speed && source.speed > 0 ? source.speed : 1 }
  const endMs = startMs + durationMs
  const sampleAt = (ms: number) => ((inMs + sourceTimeAt(played, ms - startMs)) / 1000) * sampleRate

  const first = Math.max(0, Math.floor((startMs - fromMs) / columnMs))
  const last = Math.min(peaks.length - 1, Math.ceil((endMs - fromMs) / columnMs))
  for (let column = first; column <= last; column++) {
    const columnStartMs = Math.max(startMs, fromMs + column * columnMs)
    const columnEndMs = Math.min(endMs, fromMs + (column + 1) * columnMs)
    if (columnEndMs <= columnStartMs) continue
    const edges = [sampleAt(columnStartMs), sampleAt(columnEndMs)] // the other way round in a reversed clip
    const from = Math.max(0, Math.floor(Math.min(...edges)))
    const to = Math.min(samples.length, Math.ceil(Math.max(...edges)))
    const stride = Math.max(1, Math.floor((to - from) / READS_PER_COLUMN))
    let peak = 0
    for (let i = from; i < to; i += stride) peak = Math.max(peak, Math.abs(samples[i] ?? 0))
    peaks[column] = Math.max(peaks[column] ?? 0, peak * volume)
  }
}

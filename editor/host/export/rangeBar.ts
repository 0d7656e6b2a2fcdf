import { clamp } from '../../model/numbers'

export interface TimeRange {
  fromMs: number
  toMs: number
}

/** The shortest part that can be chosen. */
export const MIN_SPAN_MS = 500
const SNAP_MS = 100
/** The last frames of a range belong to what follows when the preview rounds up. */
export const SEEK_GAP_MS = 40

const snapped = (ms: number) => Math.round(ms / SNAP_MS) * SNAP_MS

/** The range that is asked for when the user drags its ends here. */
export function snapRange({ fromMs, toMs }: TimeRange, durationMs: number): TimeRange {
  const from = Math.max(0, Math.min(snapped(fromMs), durationMs - MIN_SPAN_MS))
  return { fromMs: from, toMs: Math.min(durationMs, Math.max(snapped(toMs), from + MIN_SPAN_MS)) }
}

export const withStart = ({ toMs }: TimeRange, atMs: number): TimeRange => ({
  fromMs: Math.min(atMs, toMs - MIN_SPAN_MS),
  toMs,
})

export const withEnd = ({ fromMs }: TimeRange, atMs: number): TimeRange => ({
  fromMs,
  toMs: Math.max(atMs, fromMs + MIN_SPAN_MS),
})

/** Keeps its length and stays inside the video. */
export function movedRange({ fromMs, toMs }: TimeRange, byMs: number, durationMs: number): TimeRange {
  const spanMs = toMs - fromMs
  const from = clamp(fromMs + byMs, 0, Math.max(0, durationMs - spanMs))
  return { fromMs: from, toMs: from + spanMs }
}

export const seekWithin = ({ fromMs, toMs }: TimeRange, atMs: number) =>
  clamp(atMs, fromMs, Math.max(fromMs, toMs - SEEK_GAP_MS))

export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}

export function lerp(from: number, to: number, progress: number): number {
  return from + (to - from) * progress
}

/** Rounded to a number of decimals, halves upward. */
export function roundTo(value: number, decimals: number): number {
  const unit = 10 ** decimals
  return Math.round(value * unit) / unit
}

/** The nearest even length, as videos need them. */
export function even(length: number): number {
  return Math.max(2, Math.round(length / 2) * 2)
}

/** 3t² − 2t³: starts and ends at rest. */
export function smoothstep(t: number): number {
  return t * t * (3 - 2 * t)
}

/** A sequence of a fixed number of values, made from their indexes. */
export function times<T>(count: number, make: (index: number) => T): T[] {
  return Array.from({ length: count }, (_, index) => make(index))
}

/**
 * The only way a number gets into the text of a filter. Projects come from anywhere, and a value that is
 * no finite number must stop there instead of becoming part of an FFmpeg command.
 */
export function num(value: number, decimals?: number): string {
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new TypeError(`Not a finite number for a filter: ${JSON.stringify(value) ?? typeof value}`)
  }
  return decimals === undefined ? String(value) : value.toFixed(decimals)
}

/** Milliseconds as the seconds of a filter expression. */
export function secondsText(ms: number): string {
  return num(ms / 1000, 4)
}

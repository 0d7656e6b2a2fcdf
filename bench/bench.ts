/** One line of the benchmark table. */
export interface Figure {
  name: string
  value: number
  unit: string
  /** The most (or with `atLeast` the least) that we accept. */
  budget?: number
  atLeast?: boolean
  /** What the same work costs done another way, measured in the same run. */
  comparedWith?: { name: string; value: number }
}

export interface Bench {
  name: string
  run(): Promise<Figure[]>
}

/** The middle and the 95th percentile of repeated timings in ms. */
export async function timeMs(times: number, work: () => unknown): Promise<{ median: number; p95: number }> {
  const taken: number[] = []
  for (let i = 0; i < times; i++) {
    const start = performance.now()
    await work()
    taken.push(performance.now() - start)
  }
  return percentiles(taken)
}

export function percentiles(values: number[]): { median: number; p95: number } {
  const sorted = values.toSorted((a, b) => a - b)
  const at = (part: number) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * part))] ?? NaN
  return { median: at(0.5), p95: at(0.95) }
}

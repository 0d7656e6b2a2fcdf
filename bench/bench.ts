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

interface Comparison {
  name: string
  ours: () => Promise<unknown>
  byHand: () => Promise<unknown>
  byHandName: string
  /** How many times as long as by hand ours may take. */
  budget: number
}

/**
 * Times the same work done in two ways, in turns, so that a busy machine slows both down. A miss gets a second
 * round.
 */
export async function compare({ name, ours, byHand, byHandName, budget }: Comparison): Promise<Figure> {
  const taken = { ours: Infinity, byHand: Infinity }
  const isOver = () => taken.ours === Infinity || taken.ours > taken.byHand * budget
  for (let round = 0; round < 2 && isOver(); round++) {
    taken.ours = Math.min(taken.ours, await secondsOf(ours))
    taken.byHand = Math.min(taken.byHand, await secondsOf(byHand))
  }
  return {
    name,
    value: taken.ours,
    unit: 's',
    budget: taken.byHand * budget,
    comparedWith: { name: byHandName, value: taken.byHand },
  }
}

async function secondsOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return (performance.now() - start) / 1000
}

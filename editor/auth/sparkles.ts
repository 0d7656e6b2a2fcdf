export type SparkleLayer = 'back' | 'front'

export interface Sparkle {
  /** Percent of the layer. */
  left: number
  top: number
  /** Pixels, as are blur and drift. */
  size: number
  opacity: number
  blur: number
  periodS: number
  delayS: number
  driftX: number
  driftY: number
  isCross: boolean
}

const layers = {
  back: { seed: 42, count: 18 },
  front: { seed: 7, count: 6 },
}

/** The same sparkles in the same places at every showing. The order of the draws decides them. */
export function sparklesOf(layer: SparkleLayer): Sparkle[] {
  const { seed, count } = layers[layer]
  const next = mulberry32(seed)
  return Array.from({ length: count }, () => (layer === 'front' ? frontSparkle(next) : backSparkle(next)))
}

function frontSparkle(next: () => number): Sparkle {
  return {
    ...driftOf(10 + 12 * next(), next()),
    left: 4 + 92 * next(),
    top: 4 + 92 * next(),
    size: 2.2 + 1.8 * next(),
    opacity: 0.55 + 0.35 * next(),
    blur: 0,
    periodS: 2.6 + 2.6 * next(),
    delayS: 5 * next(),
    isCross: next() < 0.55,
  }
}

function backSparkle(next: () => number): Sparkle {
  return {
    ...driftOf(5 + 9 * next(), next()),
    left: 4 + 92 * next(),
    top: 4 + 92 * next(),
    size: 1 + 1.6 * next(),
    opacity: 0.18 + 0.34 * next(),
    blur: next() < 0.4 ? 0.6 + next() : 0,
    periodS: 3.4 + 2.6 * next(),
    delayS: 5 * next(),
    isCross: false,
  }
}

function driftOf(distance: number, turn: number) {
  const angle = 2 * Math.PI * turn
  return { driftX: Math.cos(angle) * distance, driftY: Math.sin(angle) * distance }
}

/** A small seeded generator of numbers from 0 up to 1. */
function mulberry32(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let t = Math.imul(state ^ (state >>> 15), state | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32
  }
}

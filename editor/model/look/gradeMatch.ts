/*
 * Samples a picture down to a few averages and turns them into a colour grade. imageColorStats
 * produces the ColorStats that both grade functions take: autoColorGrade compares them with fixed
 * targets, matchColorGrade with a second picture's. Both start from GRADE_DEFAULTS and cap each
 * computed value, so an extreme picture gets a strong but bounded grade.
 */
import { clamp } from '../numbers'
import type { ColorGrade } from '../types'
import { GRADE_DEFAULTS, LUMA_WEIGHTS } from './grade'

/** What a picture looks like on average, each within 0..1. */
export interface ColorStats {
  rMean: number
  gMean: number
  bMean: number
  luma: number
  lumaStd: number
  /**
   * Mean gap between the strongest and weakest channel; 0 for pure grey.
   */
  chroma: number
}

/** Reads every fourth pixel of RGBA bytes. */
export function imageColorStats(rgba: Uint8ClampedArray | Uint8Array): ColorStats {
  const sum = { r: 0, g: 0, b: 0, luma: 0, lumaSquared: 0, chroma: 0 }
  let count = 0
  // Four pixels of four bytes make the step of 16; the bound skips an incomplete last pixel.
  for (let at = 0; at + 3 < rgba.length; at += 16) {
    const r = (rgba[at] ?? 0) / 255
    const g = (rgba[at + 1] ?? 0) / 255
    const b = (rgba[at + 2] ?? 0) / 255
    const luma = LUMA_WEIGHTS[0] * r + LUMA_WEIGHTS[1] * g + LUMA_WEIGHTS[2] * b
    sum.r += r
    sum.g += g
    sum.b += b
    sum.luma += luma
    sum.lumaSquared += luma * luma
    sum.chroma += Math.max(r, g, b) - Math.min(r, g, b)
    count += 1
  }
  if (count === 0) return { rMean: 0.5, gMean: 0.5, bMean: 0.5, luma: 0.5, lumaStd: 0.2, chroma: 0.2 }
  // The spread below is the mean of squares minus the squared mean. Rounding can push that just
  // under zero, where the root would be NaN, hence its floor.
  const luma = sum.luma / count
  return {
    rMean: sum.r / count,
    gMean: sum.g / count,
    bMean: sum.b / count,
    luma,
    lumaStd: Math.sqrt(Math.max(0, sum.lumaSquared / count - luma * luma)),
    chroma: sum.chroma / count,
  }
}

const within = (value: number, limit: number) => clamp(value, -limit, limit)
const greenExcess = (stats: ColorStats) => stats.gMean - (stats.rMean + stats.bMean) / 2

/** One-click correction: balances the colours and brings brightness and contrast to an ordinary level. */
export function autoColorGrade(stats: ColorStats): ColorGrade {
  // The floor keeps a nearly black picture from dividing by zero.
  const mean = Math.max(0.08, (stats.rMean + stats.gMean + stats.bMean) / 3)
  return {
    ...GRADE_DEFAULTS,
    temperature: within(((stats.bMean - stats.rMean) / mean) * 0.9, 0.5),
    tint: within((greenExcess(stats) / mean) * 0.9, 0.4),
    exposure: within((0.45 - stats.luma) * 1.6, 0.45),
    contrast: within((0.2 - stats.lumaStd) * 1.4, 0.35),
    saturation: stats.chroma < 0.12 ? 0.12 : 0,
  }
}

/** Brings a picture closer to a reference. */
export function matchColorGrade(current: ColorStats, reference: ColorStats): ColorGrade {
  const warmth = (stats: ColorStats) => stats.rMean - stats.bMean
  // In stops: a reference luma of 0.4 against 0.2 gives 1, so exposure would be 0.6 and is capped
  // at 0.5.
  const stops = Math.log2(Math.max(0.05, reference.luma) / Math.max(0.05, current.luma))
  return {
    ...GRADE_DEFAULTS,
    exposure: within(stops * 0.6, 0.5),
    temperature: within((warmth(reference) - warmth(current)) * 2.2, 0.6),
    tint: within((greenExcess(current) - greenExcess(reference)) * 2.2, 0.5),
    contrast: within((reference.lumaStd / Math.max(0.04, current.lumaStd) - 1) * 0.7, 0.5),
    saturation: within((reference.chroma / Math.max(0.04, current.chroma) - 1) * 0.6, 0.6),
  }
}

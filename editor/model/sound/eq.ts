/*
 * Calculates with equalizer settings: whether one does anything, what lies between two of them,
 * and how loud each frequency comes out. `eqResponseDb` adds up the output gain, the peaking bands
 * and the two cuts in dB, and `eqCurvePath` samples that sum into an SVG path. Graph positions are
 * logarithmic in both directions, so a curve and a marker placed with `eqFreqToX` line up. All
 * functions are pure and leave their arguments untouched.
 */
import { clamp, lerp } from '../numbers'
import { sampledPath } from '../svgPath'
import type { AudioEq } from '../types'

type EqOrNone = AudioEq | null | undefined
type EqBand = AudioEq['bands'][number]

/**
 * The frequencies double as identities: `bandGainDb` finds a band by its exact `hz`, and presets
 * list their gains in this order.
 */
export const EQ_BANDS: readonly { hz: number; label: string }[] = [
  { hz: 60, label: '60' },
  { hz: 150, label: '150' },
  { hz: 400, label: '400' },
  { hz: 1000, label: '1k' },
  { hz: 2400, label: '2.4k' },
  { hz: 6000, label: '6k' },
  { hz: 12_000, label: '12k' },
]

export const EQ_BAND_Q = 1.1

/** Gains run from −12 to 12 dB. */
export const EQ_RANGE_DB = 12

/** The cuts take away at most this much, 12 dB per octave. */
const CUT_LIMIT_DB = 48

const LOWEST = Math.log10(30)
/**
 * Width of the graph in powers of ten, about 2.78.
 */
const OCTAVES = Math.log10(18_000) - LOWEST

export function flatEq(): AudioEq {
  return { bands: EQ_BANDS.map(({ hz }) => ({ hz, gainDb: 0 })) }
}

export function isFlatEq(eq: EqOrNone): boolean {
  return (
    !eq ||
    (!eq.lowCutHz && !eq.highCutHz && !eq.gainDb && eq.bands.every(band => Math.abs(band.gainDb) <= 0.01))
  )
}

/** Stricter than `isFlatEq`: whether a renderer can leave the filters out altogether. */
export function eqIsNeutral(eq: EqOrNone): boolean {
  // A band at 0.005 dB is flat to `isFlatEq` but not neutral here.
  return !eq || (!eq.lowCutHz && !eq.highCutHz && !eq.gainDb && !eq.bands?.some(band => band.gainDb))
}

export function bandGainDb(eq: AudioEq, hz: number): number {
  return eq.bands.find(band => band.hz === hz)?.gainDb ?? 0
}

/** A cut that only one side has switches in the middle; two cuts glide by octaves. */
function lerpCut(from: number | undefined, to: number | undefined, t: number): number | undefined {
  if (from && to) return Math.exp(lerp(Math.log(from), Math.log(to), t))
  // A cut of 0 means no cut and comes out as undefined.
  return (t < 0.5 ? from : to) || undefined
}

export function lerpEq(from: AudioEq, to: AudioEq, t: number): AudioEq {
  const lowCutHz = lerpCut(from.lowCutHz, to.lowCutHz, t)
  const highCutHz = lerpCut(from.highCutHz, to.highCutHz, t)
  const gainDb = lerp(from.gainDb ?? 0, to.gainDb ?? 0, t)
  // Built on the `EQ_BANDS` frequencies, with 0 dB for a band that one side lacks. Cuts and gain
  // are left out when they are off, so that two flat EQs give a flat one without extra keys.
  return {
    bands: EQ_BANDS.map(({ hz }) => ({ hz, gainDb: lerp(bandGainDb(from, hz), bandGainDb(to, hz), t) })),
    ...(lowCutHz && { lowCutHz }),
    ...(highCutHz && { highCutHz }),
    ...(gainDb && { gainDb }),
  }
}

/** Magnitude of a peaking filter as the Audio EQ Cookbook defines it. */
export function peakingBandDb(band: EqBand, hz: number, sampleRate = 48_000): number {
  if (Math.abs(band.gainDb) <= 1e-6) return 0
  const a = 10 ** (band.gainDb / 40)
  const centre = (2 * Math.PI * band.hz) / sampleRate
  const alpha = Math.sin(centre) / (2 * (band.q ?? EQ_BAND_Q))
  const w = (2 * Math.PI * hz) / sampleRate
  const middle = -2 * Math.cos(centre)
  // Squared magnitude of one side of the filter's fraction at `w`: `a` gives the numerator, `1 /
  // a` the denominator. At the band's own frequency their ratio is `a` to the fourth, which is
  // exactly `gainDb`.
  const power = (gain: number) => {
    const [c0, c1, c2] = [1 + alpha * gain, middle, 1 - alpha * gain]
    return c0 * c0 + c1 * c1 + c2 * c2 + 2 * (c0 * c1 + c1 * c2) * Math.cos(w) + 2 * c0 * c2 * Math.cos(2 * w)
  }
  const below = power(1 / a)
  // The floor keeps the logarithm finite.
  return below <= 0 ? 0 : 10 * Math.log10(Math.max(1e-12, power(a) / below))
}

export function eqResponseDb(eq: AudioEq, hz: number): number {
  const cut = (octaves: number) => Math.min(CUT_LIMIT_DB, 12 * octaves)
  const { lowCutHz, highCutHz } = eq
  let db = eq.bands.reduce((sum, band) => sum + peakingBandDb(band, hz), eq.gainDb ?? 0)
  // Nothing is lost at the cut itself; with a cut at 80 Hz, 20 Hz lies two octaves below and loses
  // 24 dB.
  if (lowCutHz && hz < lowCutHz) db -= cut(Math.log2(lowCutHz / Math.max(1, hz)))
  if (highCutHz && hz > highCutHz) db -= cut(Math.log2(hz / highCutHz))
  return db
}

/** Place of a frequency on the graph, 0..1 from 30 Hz to 18 kHz. */
export function eqFreqToX(hz: number): number {
  return clamp((Math.log10(Math.max(1, hz)) - LOWEST) / OCTAVES, 0, 1)
}

export function eqCurvePath(eq: AudioEq, width: number, height: number, range = EQ_RANGE_DB): string {
  return sampledPath(64, x => {
    const db = clamp(eqResponseDb(eq, 10 ** (LOWEST + x * OCTAVES)), -range, range)
    // SVG counts downwards, so 0 dB is at half the height and +6 dB of a range of 12 at a quarter.
    return [x * width, (0.5 - db / (2 * range)) * height]
  })
}

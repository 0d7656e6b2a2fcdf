import { clamp, num, times } from '../numbers'
import type { FadeCurve } from '../types'

export const FADE_CURVES: readonly { key: FadeCurve; label: string }[] = [
  { key: 'linear', label: 'Linear' },
  { key: 'exponential', label: 'Exponential' },
  { key: 'logistic', label: 'Logistic' },
]

const logistic = (t: number) => 1 / (1 + Math.exp(-10 * (t - 0.5)))

/** Gain after a part of a fade-in; a fade-out takes the part that remains. */
export function fadeCurveGain(curve: string | undefined, part: number): number {
  const t = clamp(part, 0, 1)
  if (curve === 'exponential') return Math.expm1(4 * t) / Math.expm1(4)
  if (curve === 'logistic') return (logistic(t) - logistic(0)) / (logistic(1) - logistic(0))
  return t
}

export function fadeCurveSamples(curve: string | undefined, count = 18): { t: number; g: number }[] {
  return times(count + 1, i => ({ t: i / count, g: fadeCurveGain(curve, i / count) }))
}

/** The same gain as an FFmpeg expression; `part` is one within 0..1. */
export function fadeCurveExpr(curve: string | undefined, part: string): string {
  if (curve === 'exponential') return `((exp(4*${part})-1)/${num(Math.expm1(4), 6)})`
  if (curve !== 'logistic') return part
  const [from, to] = [logistic(0), logistic(1)]
  return `((1/(1+exp(5-10*${part}))-${num(from, 6)})/${num(to - from, 6)})`
}

import { MAX_SPEED, MIN_SPEED } from '../limits'
import { clamp, lerp, smoothstep } from '../numbers'
import { sampledPath } from '../svgPath'
import type { EditorClip, SpeedCurve } from '../types'
import { SPEED_RAMPS } from './speedRamps'

type Timed = Pick<EditorClip, 'durationMs' | 'speed' | 'speedCurve' | 'reversed'>

export const SPEED_SAMPLES = 240

/** Sorted points that reach from the clip's start to its end; of points at the same place the last counts. */
export function normalizeSpeedCurve(curve: SpeedCurve): SpeedCurve {
  const sorted = curve.points
    .map(({ atPct, speed }) => ({ atPct: clamp(atPct, 0, 1), speed: clamp(speed, MIN_SPEED, MAX_SPEED) }))
    .sort((a, b) => a.atPct - b.atPct)
  const smooth = curve.smooth
  const first = sorted[0] ?? { atPct: 0, speed: 1 }
  const last = sorted.at(-1) ?? first
  if (sorted.length === 0 || first.atPct > 0) sorted.unshift({ atPct: 0, speed: first.speed })
  if (last.atPct < 1) sorted.push({ atPct: 1, speed: last.speed })

  const points: SpeedCurve['points'] = []
  for (const point of sorted) {
    const before = points.at(-1)
    if (before && point.atPct - before.atPct <= 1e-4) points.pop()
    points.push(point)
  }
  return { points, smooth }
}

/** For curves in normal form, so that walking along one does not tidy it at every step. */
function speedOf({ points, smooth }: SpeedCurve, position: number): number {
  const x = clamp(position, 0, 1)
  for (let i = 1; i < points.length; i++) {
    const a = points[i - 1]
    const b = points[i]
    if (!a || !b || b.atPct < x) continue
    if (b.atPct <= a.atPct) return b.speed
    const along = (x - a.atPct) / (b.atPct - a.atPct)
    return lerp(a.speed, b.speed, smooth ? smoothstep(along) : along)
  }
  return points.at(-1)?.speed ?? 1
}

/** Sums the speed over the first part of a clip, in units of the clip's length. */
function playedPart(curve: SpeedCurve, part: number, steps: number): number {
  let sum = 0
  for (let i = 0; i < steps; i++) sum += speedOf(curve, ((i + 0.5) / steps) * part)
  return (sum / steps) * part
}

export function speedAt(curve: SpeedCurve, position: number): number {
  return speedOf(normalizeSpeedCurve(curve), position)
}

export function meanSpeed(curve: SpeedCurve): number {
  return clamp(playedPart(normalizeSpeedCurve(curve), 1, SPEED_SAMPLES), MIN_SPEED, MAX_SPEED)
}

export function clipMeanSpeed(clip: Pick<EditorClip, 'speed' | 'speedCurve'>): number {
  return clip.speedCurve ? meanSpeed(clip.speedCurve) : (clip.speed ?? 1)
}

/** Source time that has played a while after the clip's start. */
export function sourceOffsetAt(clip: Omit<Timed, 'reversed'>, t: number): number {
  const length = Math.max(1, clip.durationMs)
  const part = clamp(t, 0, length) / length
  if (!clip.speedCurve) return part * length * (clip.speed ?? 1)
  const steps = Math.max(1, Math.round(part * SPEED_SAMPLES))
  return playedPart(normalizeSpeedCurve(clip.speedCurve), part, steps) * length
}

/** Source time that the whole clip plays. */
export function sourceSpanMs(clip: Omit<Timed, 'reversed'>): number {
  return clip.durationMs * clipMeanSpeed(clip)
}

/** The same length, summed exactly as `sourceOffsetAt` sums it, for cutting a source into pieces. */
export function sourceLengthMs(clip: Omit<Timed, 'reversed'>): number {
  return clip.speedCurve ? sourceOffsetAt(clip, clip.durationMs) : clip.durationMs * (clip.speed ?? 1)
}

/** Source time shown at a clip-relative time, from the in-point; a reversed clip starts at the far end. */
export function sourceTimeAt(clip: Timed, t: number): number {
  const played = sourceOffsetAt(clip, t)
  return clip.reversed ? Math.max(0, sourceSpanMs(clip) - played) : played
}

/** The key of the ready-made ramp that a curve equals, or is a part of; else null. */
export function matchSpeedPreset(curve: SpeedCurve | null | undefined): string | null {
  if (!curve) return 'normal'
  const { points, smooth } = normalizeSpeedCurve(curve.whole ?? curve)
  const match = SPEED_RAMPS.find(ramp => {
    const preset = normalizeSpeedCurve(ramp.curve)
    return (
      preset.smooth === smooth &&
      preset.points.length === points.length &&
      preset.points.every((point, i) => {
        const own = points[i]
        return own && Math.abs(own.atPct - point.atPct) <= 1e-3 && Math.abs(own.speed - point.speed) <= 1e-3
      })
    )
  })
  return match?.key ?? null
}

const slowest = Math.log(MIN_SPEED)
const speedRange = Math.log(MAX_SPEED) - slowest

/** Speeds on a scale of 0..1 where equal steps multiply; normal speed is in the middle. */
export function speedToSlider(speed: number): number {
  return (Math.log(clamp(speed, MIN_SPEED, MAX_SPEED)) - slowest) / speedRange
}

export function sliderToSpeed(position: number): number {
  return Math.exp(slowest + clamp(position, 0, 1) * speedRange)
}

export function speedCurvePath(curve: SpeedCurve, width: number, height: number, margin = 0): string {
  const tidy = normalizeSpeedCurve(curve)
  const inner = Math.max(1, height - 2 * margin)
  return sampledPath(48, x => [x * width, margin + (1 - speedToSlider(speedOf(tidy, x))) * inner])
}

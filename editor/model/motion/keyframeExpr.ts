import { num, secondsText } from '../numbers'
import type { Easing, Keyframe } from '../types'
import { easingExpr } from './easing'
import { channelEasing } from './keyframes'

interface KeyframePoint {
  atMs: number
  /** Rules the way to the next point. */
  easing: string | Easing
  value: number
}

/** A frame's time is a sum of fractions and can fall just short of the keyframe that it stands on. */
const SHORTFALL_MS = 0.1

/** Keyframed values, in time order, as an FFmpeg expression of a time in seconds. */
export function keyframeExpr(points: readonly KeyframePoint[], time: string): string {
  const first = points[0]
  if (!first) return '0'
  const stretches = points.map((point, i) => ({
    fromMs: point.atMs,
    text: stretchExpr(point, points[i + 1], time),
  }))
  return choiceExpr([{ fromMs: -Infinity, text: num(first.value, 5) }, ...stretches], time)
}

function stretchExpr(point: KeyframePoint, next: KeyframePoint | undefined, time: string): string {
  const from = num(point.value, 5)
  if (!next || next.value === point.value) return from
  const seconds = secondsText(Math.max(1, next.atMs - point.atMs))
  const eased = easingExpr(point.easing, `clip((${time}-${secondsText(point.atMs)})/${seconds},0,1)`)
  return `(${from}+${num(next.value - point.value, 5)}*${eased})`
}

/**
 * Picks the stretch of the time by halving, since FFmpeg takes at most 98 choices inside one another and a
 * long animation has more keyframes than that.
 */
function choiceExpr(stretches: readonly { fromMs: number; text: string }[], time: string): string {
  const middle = stretches.length >> 1
  const later = stretches[middle]
  if (!later) return '0'
  if (middle === 0 || stretches.every(stretch => stretch.text === later.text)) return later.text
  const before = choiceExpr(stretches.slice(0, middle), time)
  return `if(lt(${time},${secondsText(later.fromMs - SHORTFALL_MS)}),${before},${choiceExpr(stretches.slice(middle), time)})`
}

/** One channel of a clip's keyframes as an expression; keyframes without the value are left out. */
export function keyframeChannelExpr(
  keyframes: readonly Keyframe[],
  read: (keyframe: Keyframe) => number | undefined,
  time: string,
  channel: string | readonly string[],
): string {
  const points = keyframes.flatMap(keyframe => {
    const value = read(keyframe)
    return value === undefined
      ? []
      : [{ atMs: keyframe.atMs, easing: channelEasing(keyframe, channel), value }]
  })
  return keyframeExpr(points, time)
}

import { applyEasing, easingExpr } from '../motion/easing'
import { clamp, secondsText } from '../numbers'
import type { FxSpan } from '../types'
import { fxDirection } from './span'

/**
 * How far a timed effect has come. Each quantity stands here twice, as a number for the page (clip-relative
 * milliseconds) and as an FFmpeg expression of a clip-relative time in seconds; the pairs must agree.
 */

type Window = Pick<FxSpan, 'startMs' | 'durationMs'>

const endOf = (span: Window) => span.startMs + span.durationMs

export function fxClockMs(span: Window, t: number): number {
  return t - span.startMs
}

export function fxClockExpr(span: Window, time: string): string {
  return `(${time}-${secondsText(span.startMs)})`
}

export function isFxActive(span: Window, t: number): boolean {
  return t >= span.startMs && t <= endOf(span)
}

export function activeExpr(span: Window, time: string): string {
  return `between(${time},${secondsText(span.startMs)},${secondsText(endOf(span))})`
}

export function fxLinearProgress(span: Window, t: number): number {
  if (span.durationMs <= 0) return t >= span.startMs ? 1 : 0
  return clamp((t - span.startMs) / span.durationMs, 0, 1)
}

export function linearProgressExpr(span: Window, time: string): string {
  const start = secondsText(span.startMs)
  if (span.durationMs <= 0) return `gte(${time},${start})`
  return `clip((${time}-${start})/${secondsText(span.durationMs)},0,1)`
}

export function fxEasedProgress(span: FxSpan, t: number): number {
  if (t >= endOf(span)) return 1
  return t <= span.startMs ? 0 : applyEasing(span.easing, fxLinearProgress(span, t), span.curve)
}

export function easedProgressExpr(span: FxSpan, time: string): string {
  const eased = easingExpr(span.easing, linearProgressExpr(span, time), span.curve)
  return `if(gte(${time},${secondsText(endOf(span))}),1,if(lte(${time},${secondsText(span.startMs)}),0,${eased}))`
}

/** How much of the layer is there: 0 is off, 1 fully on. */
export function rampLevel(span: FxSpan, t: number): number {
  const progress = fxEasedProgress(span, t)
  return fxDirection(span) === 'out' ? 1 - progress : progress
}

export function rampLevelExpr(span: FxSpan, time: string): string {
  const progress = easedProgressExpr(span, time)
  return fxDirection(span) === 'out' ? `(1-${progress})` : progress
}

/** The time that a lasting effect takes to come up, and to go. */
export function presenceEdgeMs(span: Window): number {
  return Math.min(400, 0.2 * span.durationMs)
}

/** 0 at both ends of the span and outside it, 1 between its edges. Strength is not part of it. */
export function presenceLevel(span: FxSpan, t: number): number {
  if (!isFxActive(span, t)) return 0
  const edge = presenceEdgeMs(span)
  if (edge <= 0) return 1
  const eased = (ms: number) => (ms < edge ? applyEasing(span.easing, ms / edge, span.curve) : 1)
  return Math.min(eased(t - span.startMs), eased(endOf(span) - t))
}

export function presenceLevelExpr(span: FxSpan, time: string): string {
  const active = activeExpr(span, time)
  const edge = presenceEdgeMs(span)
  if (edge <= 0) return active
  const eased = (seconds: string) => {
    const progress = `clip((${seconds})/${secondsText(edge)},0,1)`
    // A held edge jumps when it is complete, give or take a rounding; the plain text of "hold" never jumps.
    return span.easing === 'hold' ? `gte(${progress},0.9999)` : easingExpr(span.easing, progress, span.curve)
  }
  const rise = eased(`${time}-${secondsText(span.startMs)}`)
  const fall = eased(`${secondsText(endOf(span))}-${time}`)
  return `(${active}*min(${rise},${fall}))`
}

/** Springs from small to a little too large, then settles at full size. */
export function popScale(level: number): number {
  return Math.max(0.01, level < 0.75 ? 0.4 + (level / 0.75) * 0.7 : 1.1 - 0.1 * ((level - 0.75) / 0.25))
}

export function popScaleExpr(level: string): string {
  return `max(0.01,if(lt(${level},0.75),0.4+(${level}/0.75)*0.7,1.1-0.1*((${level}-0.75)/0.25)))`
}

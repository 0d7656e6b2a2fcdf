import { applyEasing, easingExpr } from '../motion/easing'
import { clamp, secondsText } from '../numbers'
import type { FxSpan } from '../types'
import { fxDirection } from './span'

/**
 * How far a timed effect has come. Each quantity stands here twice, as a number for the page (clip-relative
 * milliseconds) and as an FFmpeg expression of a clip-relative time in seconds; the pairs must agree.
 */

type Span = Pick<FxSpan, 'startMs' | 'durationMs' | 'whole'>

/** The time that an effect runs by. Of one that was cut only a part lies in the clip. */
export function fxWindow(span: Span): { startMs: number; endMs: number } {
  const { startMs, durationMs } = span.whole ?? span
  return { startMs, endMs: startMs + durationMs }
}

export function fxClockMs(span: Span, t: number): number {
  return t - fxWindow(span).startMs
}

export function fxClockExpr(span: Span, time: string): string {
  return since(fxWindow(span).startMs, time)
}

/** The seconds since a moment; in brackets, for one before the clip's start is negative. */
const since = (startMs: number, time: string) => `(${time}-(${secondsText(startMs)}))`

export function isFxActive(span: Span, t: number): boolean {
  const { startMs, endMs } = fxWindow(span)
  return t >= startMs && t <= endMs
}

export function activeExpr(span: Span, time: string): string {
  const { startMs, endMs } = fxWindow(span)
  return `between(${time},${secondsText(startMs)},${secondsText(endMs)})`
}

export function fxLinearProgress(span: Span, t: number): number {
  const { startMs, endMs } = fxWindow(span)
  if (endMs <= startMs) return t >= startMs ? 1 : 0
  return clamp((t - startMs) / (endMs - startMs), 0, 1)
}

export function linearProgressExpr(span: Span, time: string): string {
  const { startMs, endMs } = fxWindow(span)
  if (endMs <= startMs) return `gte(${time},${secondsText(startMs)})`
  return `clip(${since(startMs, time)}/${secondsText(endMs - startMs)},0,1)`
}

export function fxEasedProgress(span: FxSpan, t: number): number {
  const { startMs, endMs } = fxWindow(span)
  if (t >= endMs) return 1
  return t <= startMs ? 0 : applyEasing(span.easing, fxLinearProgress(span, t), span.curve)
}

export function easedProgressExpr(span: FxSpan, time: string): string {
  const { startMs, endMs } = fxWindow(span)
  const eased = easingExpr(span.easing, linearProgressExpr(span, time), span.curve)
  return `if(gte(${time},${secondsText(endMs)}),1,if(lte(${time},${secondsText(startMs)}),0,${eased}))`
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
export function presenceEdgeMs(span: Span): number {
  return Math.min(400, 0.2 * (span.whole ?? span).durationMs)
}

/** 0 at both ends of the span and outside it, 1 between its edges. Strength is not part of it. */
export function presenceLevel(span: FxSpan, t: number): number {
  if (!isFxActive(span, t)) return 0
  const edge = presenceEdgeMs(span)
  if (edge <= 0) return 1
  const { startMs, endMs } = fxWindow(span)
  const eased = (ms: number) => (ms < edge ? applyEasing(span.easing, ms / edge, span.curve) : 1)
  return Math.min(eased(t - startMs), eased(endMs - t))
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
  const { startMs, endMs } = fxWindow(span)
  const rise = eased(since(startMs, time))
  const fall = eased(`${secondsText(endMs)}-${time}`)
  return `(${active}*min(${rise},${fall}))`
}

/** Springs from small to a little too large, then settles at full size. */
export function popScale(level: number): number {
  return Math.max(0.01, level < 0.75 ? 0.4 + (level / 0.75) * 0.7 : 1.1 - 0.1 * ((level - 0.75) / 0.25))
}

export function popScaleExpr(level: string): string {
  return `max(0.01,if(lt(${level},0.75),0.4+(${level}/0.75)*0.7,1.1-0.1*((${level}-0.75)/0.25)))`
}

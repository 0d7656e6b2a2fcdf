import { MIN_FX_MS } from '../limits'
import type { EditorClip, FxSpan } from '../types'
import { effectEntry } from './catalog'
import { fxWindow } from './levels'
import { fitFxSpan, fxDirection } from './span'

/** Effects this near to an edge of the clip stand at it. */
const EDGE_MS = 1

/**
 * An effect in the part of its clip that begins at `fromMs`; null where nothing of it is left. Cut in the middle it
 * goes on as before, in both parts.
 */
function fxOfPart(span: FxSpan, fromMs: number, lengthMs: number): FxSpan | null {
  const { startMs, endMs } = fxWindow(span)
  const whole = { startMs: startMs - fromMs, durationMs: endMs - startMs }
  const from = Math.max(0, whole.startMs)
  const to = Math.min(lengthMs, endMs - fromMs)
  if (to <= from && !isFeltOutside(span, to <= 0 ? 'after' : 'before')) return null
  const { whole: _, ...plain } = span
  const shown = fitFxSpan(lengthMs, Math.min(from, lengthMs - MIN_FX_MS), to - from)
  const isComplete = to - from > whole.durationMs - EDGE_MS
  return { ...plain, ...shown, ...(!isComplete && { whole }) }
}

/** Before an entrance a layer is away, and after an exit too. */
function isFeltOutside(span: FxSpan, side: 'before' | 'after'): boolean {
  return effectEntry(span.type)?.mode === 'ramp' && (fxDirection(span) === 'out') === (side === 'after')
}

export function fxOfClipPart(
  { fx = [] }: Pick<EditorClip, 'fx'>,
  fromMs: number,
  lengthMs: number,
): FxSpan[] {
  return fx.flatMap(span => fxOfPart(span, fromMs, lengthMs) ?? [])
}

/** After a trim. An entrance stays at the clip's start and an exit at its end, the rest at its moments. */
export function fxOfTrimmedClip(
  { fx = [], durationMs }: Pick<EditorClip, 'fx' | 'durationMs'>,
  fromMs: number,
  lengthMs: number,
): FxSpan[] {
  return fx.flatMap(span => {
    const endMs = span.startMs + span.durationMs
    const isRamp = effectEntry(span.type)?.mode === 'ramp' && !span.whole
    const isExit = fxDirection(span) === 'out'
    if (isRamp && !isExit && span.startMs <= EDGE_MS)
      return { ...span, ...fitFxSpan(lengthMs, span.startMs, span.durationMs) }
    if (isRamp && isExit && Math.abs(endMs - durationMs) <= EDGE_MS)
      return { ...span, ...fitFxSpan(lengthMs, lengthMs - span.durationMs, span.durationMs) }
    return fxOfPart(span, fromMs, lengthMs) ?? []
  })
}

/** When the same footage plays for longer or shorter, its effects do too. */
export function fxStretched({ fx = [] }: Pick<EditorClip, 'fx'>, factor: number): FxSpan[] {
  const stretched = <T extends { startMs: number; durationMs: number }>(times: T): T => ({
    ...times,
    startMs: times.startMs * factor,
    durationMs: Math.max(MIN_FX_MS, times.durationMs * factor),
  })
  return fx.map(span => ({ ...stretched(span), ...(span.whole && { whole: stretched(span.whole) }) }))
}

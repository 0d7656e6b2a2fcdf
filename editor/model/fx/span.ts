/*
 * Creates the timed spans of effects and reads their settings back in usable form. makeFxSpan
 * looks up the catalog entry, lays the given settings over its defaults, fits the times into the
 * clip and picks an easing from the resulting direction. The clamping and reading functions turn
 * stored values of unknown type into ones that can be used.
 */
import { MIN_FX_MS } from '../limits'
import { makeId } from '../media'
import { clamp } from '../numbers'
import type { EasingName, EditorClip, FxParamValue, FxSpan } from '../types'
import { effectEntry, fxDefaults, fxEntry } from './catalog'
import type { FxParam, FxParams } from './entry'

interface FxSpanOptions {
  startMs?: number
  durationMs?: number
  params?: FxParams
  easing?: EasingName
}

/** The length and start that a span can have within a clip. */
export function fitFxSpan(
  clipMs: number,
  startMs: number,
  durationMs: number,
): { startMs: number; durationMs: number } {
  // The minimum is applied last, so it wins over a shorter clip. In a 1000 ms clip, start 900 and
  // length 300 give length 300 and start 700.
  const length = Math.max(MIN_FX_MS, Math.min(Math.round(durationMs), clipMs))
  return { startMs: Math.max(0, Math.min(Math.round(startMs), clipMs - length)), durationMs: length }
}

export function defaultFxEasing(type: string, direction: string): EasingName {
  if (fxEntry(type)?.mode === 'presence') return 'ease-in-out'
  // A pop eases out in both directions; other exits speed up as they leave.
  return direction === 'out' && type !== 'pop' ? 'ease-in' : 'ease-out'
}

/** A new span for a clip, or null when the type is no timed effect. */
export function makeFxSpan(
  clip: Pick<EditorClip, 'durationMs'>,
  type: string,
  options: FxSpanOptions = {},
): FxSpan | null {
  const entry = effectEntry(type)
  if (!entry) return null
  // Given settings replace defaults key by key, and the direction is read from the merged result.
  const params: FxParams = { ...fxDefaults(entry), ...options.params }
  const clipMs = Math.max(1, Math.round(clip.durationMs))
  return {
    id: makeId('fx'),
    type,
    ...fitFxSpan(clipMs, options.startMs ?? 0, options.durationMs ?? entry.defaultMs),
    easing: options.easing ?? defaultFxEasing(type, String(params.direction ?? 'in')),
    params,
  }
}

/** The value as the setting can take it, or the setting's default. */
export function clampFxParam(param: FxParam, value: unknown): FxParamValue {
  if (param.kind === 'range') {
    // A blank string stays a string and so gives the default; Number would turn it into 0.
    const number = typeof value === 'string' && value.trim() ? Number(value) : value
    const isNumber = typeof number === 'number' && Number.isFinite(number)
    return isNumber ? clamp(number, param.min ?? 0, param.max ?? 1) : param.default
  }
  if (param.kind === 'choice')
    return param.choices?.find(choice => choice.value === value)?.value ?? param.default
  return typeof value === 'string' && /^#[\da-f]{3,8}$/i.test(value) ? value : param.default
}

export function fxDirection(span: Pick<FxSpan, 'params'>): 'in' | 'out' {
  return span.params.direction === 'out' ? 'out' : 'in'
}

/** Within 0..1; full strength when the span has none. */
export function fxStrength(span: Pick<FxSpan, 'params'>): number {
  const { strength } = span.params
  const value = typeof strength === 'string' && strength.trim() ? Number(strength) : strength
  return typeof value === 'number' && Number.isFinite(value) ? clamp(value, 0, 1) : 1
}

import { clamp } from '../numbers'
import type { EditorClip, FxSpan, LegacyFx, LookEffect } from '../types'
import { effectEntry, isAtmosFx } from './catalog'
import type { FxParams } from './entry'
import { fxDirection, fitFxSpan, makeFxSpan } from './span'

/**
 * Earlier versions gave a clip one entrance, one exit and animated look effects. Loading turns all of them
 * into spans; the render payload still names the old presets for renderers that know only those.
 */

type Edge = 'in' | 'out'

const presets: Record<string, (edge: Edge) => { type: string; params: FxParams }> = {
  fade: direction => ({ type: 'fade', params: { direction } }),
  zoom: direction => ({ type: 'zoom', params: { direction } }),
  flash: direction => ({ type: 'flash', params: { direction } }),
  pop: () => ({ type: 'pop', params: {} }),
  typewriter: () => ({ type: 'typewriter', params: { direction: 'in' } }),
  'float-up': () => ({ type: 'float', params: { direction: 'in' } }),
  'float-down': () => ({ type: 'float', params: { direction: 'out' } }),
  'slide-left': direction => ({ type: 'slide', params: { direction, from: 'left' } }),
  'slide-right': direction => ({ type: 'slide', params: { direction, from: 'right' } }),
  'slide-up': direction => ({
    type: 'slide',
    params: { direction, from: direction === 'in' ? 'bottom' : 'top' },
  }),
  'slide-down': direction => ({
    type: 'slide',
    params: { direction, from: direction === 'in' ? 'top' : 'bottom' },
  }),
}

/** The span for an old preset at the clip's start or end, or null for a name that never was one. */
export function legacyPresetSpan(
  clip: Pick<EditorClip, 'durationMs'>,
  legacy: Pick<LegacyFx, 'type'> & Partial<LegacyFx>,
  edge: Edge,
): FxSpan | null {
  const preset = Object.hasOwn(presets, legacy.type) ? presets[legacy.type]?.(edge) : undefined
  if (!preset) return null
  const durationMs = legacy.durationMs ?? effectEntry(preset.type)?.defaultMs ?? 0
  const startMs = edge === 'in' ? 0 : clip.durationMs - durationMs
  return makeFxSpan(clip, preset.type, { startMs, durationMs, params: preset.params })
}

interface RevealTiming {
  edge: 'in' | 'out' | 'whole'
  /** Length as a part of the clip, then its limits in seconds. */
  span: number
  minS: number
  maxS: number
  leadS?: number
}

/** When the animated look effects of old projects played. */
export const REVEAL_TIMING: Readonly<Record<string, RevealTiming>> = {
  dissolve: { edge: 'out', span: 0.45, minS: 0.5, maxS: 1.6 },
  smoke: { edge: 'out', span: 0.55, minS: 0.7, maxS: 2.2 },
  shine: { edge: 'whole', span: 1, minS: 1.2, maxS: 2.4, leadS: 0.35 },
  glitch: { edge: 'in', span: 0.35, minS: 0.35, maxS: 1 },
  neon: { edge: 'in', span: 0.4, minS: 0.5, maxS: 1.4 },
}

/** The span for an animated look effect, or null for one that is still a look effect. */
function animatedLookSpan(clip: EditorClip, effect: LookEffect): FxSpan | null {
  const { type, amount: strength } = effect
  if (isAtmosFx(type)) return makeFxSpan(clip, type, { durationMs: clip.durationMs, params: { strength } })
  const timing = Object.hasOwn(REVEAL_TIMING, type) ? REVEAL_TIMING[type] : undefined
  if (!timing) return null
  const clipS = Math.max(0.05, clip.durationMs / 1000)
  const lengthS = clamp(clipS * timing.span, timing.minS, timing.maxS)
  const latestS = Math.max(0, clipS - lengthS)
  const startS = timing.edge === 'out' ? latestS : Math.min(timing.leadS ?? 0, latestS)
  return makeFxSpan(clip, type, {
    startMs: startS * 1000,
    durationMs: lengthS * 1000,
    params: { direction: timing.edge === 'out' ? 'out' : 'in', strength },
  })
}

/** Brings a clip's effects up to date in place and puts its spans in order. Answers whether it had old ones. */
export function migrateLegacyFx(clip: EditorClip): boolean {
  const fromPresets = [
    clip.fxIn && legacyPresetSpan(clip, clip.fxIn, 'in'),
    clip.fxOut && legacyPresetSpan(clip, clip.fxOut, 'out'),
  ]
  let changed = Boolean(clip.fxIn ?? clip.fxOut)
  delete clip.fxIn
  delete clip.fxOut

  const looks: LookEffect[] = []
  const fromLooks = (clip.effects ?? []).map(effect => {
    const span = animatedLookSpan(clip, effect)
    if (!span) looks.push(effect)
    return span
  })
  if (clip.effects && looks.length !== clip.effects.length) {
    changed = true
    if (looks.length > 0) clip.effects = looks
    else delete clip.effects
  }

  const spans = [...(clip.fx ?? []), ...fromPresets, ...fromLooks].filter(span => span != null)
  const known = spans.filter(span => effectEntry(span.type))
  if (known.length !== spans.length) changed = true
  const tidy = known.map(span => ({
    ...span,
    ...fitFxSpan(clip.durationMs, span.startMs, span.durationMs),
    params: span.params ?? {},
  }))
  if (tidy.length > 0) clip.fx = tidy.sort((a, b) => a.startMs - b.startMs)
  else delete clip.fx
  return changed
}

/** The old name of an effect, or null when it never had one. */
export function legacyFxType(type: string, direction: Edge, side = 'left'): string | null {
  const isIn = direction === 'in'
  switch (type) {
    case 'fade':
    case 'zoom':
    case 'flash':
      return type
    case 'pop':
    case 'typewriter':
      return isIn ? type : null
    case 'float':
      return isIn ? 'float-up' : 'float-down'
    case 'slide':
      if (side === 'left' || side === 'right') return `slide-${side}`
      if (side === 'bottom') return isIn ? 'slide-up' : 'slide-down'
      return side === 'top' ? (isIn ? 'slide-down' : 'slide-up') : null
    default:
      return null
  }
}

/** The clip's entrance and exit as old presets, as far as its spans stand at its edges and have old names. */
export function legacyFxInOut(clip: Pick<EditorClip, 'fx' | 'durationMs'>): {
  fxIn: LegacyFx | null
  fxOut: LegacyFx | null
} {
  const presetAt = (edge: Edge, isAtEdge: (span: FxSpan) => boolean): LegacyFx | null => {
    for (const span of clip.fx ?? []) {
      if (span.whole || fxDirection(span) !== edge || !isAtEdge(span)) continue
      const type = legacyFxType(span.type, edge, String(span.params.from ?? 'left'))
      if (type) return { type, durationMs: span.durationMs }
    }
    return null
  }
  return {
    fxIn: presetAt('in', span => span.startMs <= 1),
    fxOut: presetAt('out', span => Math.abs(span.startMs + span.durationMs - clip.durationMs) <= 1),
  }
}

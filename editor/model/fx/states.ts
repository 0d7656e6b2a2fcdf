import type { EditorClip, FxSpan } from '../types'
import { effectEntry, isCanvasFx, rampSpans } from './catalog'
import type { FxCatalogEntry, FxLayer, FxParams } from './entry'
import {
  fxClockMs,
  fxEasedProgress,
  fxLinearProgress,
  isFxActive,
  popScale,
  presenceLevel,
  rampLevel,
} from './levels'
import { fxStrength } from './span'

type WithFx = Pick<EditorClip, 'fx'>

/** All entrances and exits of a layer at one moment, together. */
export interface FxRampState {
  alpha: number
  /** Pixels of the frame; down is positive. */
  dx: number
  dy: number
  scale: number
  /** White wash, 0..1. */
  flash: number
  /** Part of the characters that shows. */
  typing: number
}

/** An effect that works on the pixels of a title or shape. */
export interface FxCanvasState {
  span: FxSpan
  entry: FxCatalogEntry
  level: number
  progress: number
  clockMs: number
  strength: number
}

/** An effect that lasts while the layer is on screen. */
export interface FxPresenceState {
  span: FxSpan
  entry: FxCatalogEntry
  level: number
  clockMs: number
  params: FxParams
}

/** Where a sliding layer sits while it is off: titles travel less far than footage. */
export function slideOffset(
  layer: FxLayer,
  side: unknown,
  frameWidth: number,
  frameHeight: number,
): { dx: number; dy: number } {
  const part = layer === 'text' || layer === 'shape' ? 0.25 : 0.6
  if (side === 'right') return { dx: frameWidth * part, dy: 0 }
  if (side === 'top') return { dx: 0, dy: -frameHeight * part }
  if (side === 'bottom') return { dx: 0, dy: frameHeight * part }
  return { dx: -frameWidth * part, dy: 0 }
}

/** Factors multiply over the spans, offsets add up, and of flash and typing the strongest counts. */
export function fxRampState(
  clip: WithFx,
  t: number,
  layer: FxLayer,
  frameWidth: number,
  frameHeight: number,
): FxRampState {
  const state: FxRampState = { alpha: 1, dx: 0, dy: 0, scale: 1, flash: 0, typing: 1 }
  for (const span of rampSpans(clip, layer)) {
    const level = rampLevel(span, t)
    const away = 1 - level
    switch (span.type) {
      case 'fade':
        state.alpha *= level
        break
      case 'slide': {
        const off = slideOffset(layer, span.params.from, frameWidth, frameHeight)
        state.dx += away * off.dx
        state.dy += away * off.dy
        if (layer === 'text' || layer === 'shape') state.alpha *= Math.min(1, 2 * level)
        break
      }
      case 'zoom':
        state.scale *= 1 + 0.45 * away
        state.alpha *= Math.min(1, 2 * level)
        break
      case 'pop':
        state.scale *= popScale(level)
        state.alpha *= Math.min(1, 3 * level)
        break
      case 'float':
        state.dy += away * frameHeight * 0.06
        state.alpha *= level
        break
      case 'flash':
        state.flash = Math.max(state.flash, away ** 1.6)
        break
      case 'typewriter':
        state.typing = Math.min(state.typing, level)
        break
    }
  }
  return state
}

export function fxCanvasStates(clip: WithFx, t: number): FxCanvasState[] {
  return (clip.fx ?? []).flatMap(span => {
    const entry = effectEntry(span.type)
    if (!entry || !isCanvasFx(span.type)) return []
    const strength = fxStrength(span)
    const common = { span, entry, clockMs: fxClockMs(span, t), strength }
    if (entry.mode === 'ramp')
      return { ...common, level: rampLevel(span, t), progress: fxEasedProgress(span, t) }
    if (!isFxActive(span, t)) return []
    return { ...common, level: presenceLevel(span, t) * strength, progress: fxLinearProgress(span, t) }
  })
}

/** How brightly a neon title shines: a tube that flickers on, always at the same moments. */
export function neonLight({ progress, strength }: Pick<FxCanvasState, 'progress' | 'strength'>): number {
  let light = 1
  if (progress < 0.55) light = Math.sin(46 * progress) > 0.35 ? 1 : 0.12
  else if (progress < 1) light = Math.sin(22 * progress) > -0.2 ? 1 : 0.55
  return 1 - strength + strength * light
}

export function presenceFxStates(clip: WithFx, t: number): FxPresenceState[] {
  return (clip.fx ?? []).flatMap(span => {
    const entry = effectEntry(span.type)
    if (entry?.mode !== 'presence') return []
    const level = presenceLevel(span, t) * fxStrength(span)
    return level > 0.001 ? { span, entry, level, clockMs: fxClockMs(span, t), params: span.params } : []
  })
}

import type { EditorClip, FxSpan } from '../types'
import { FX_EFFECTS } from './effects'
import type { FxCatalogEntry, FxLayer, FxMode, FxParam, FxParams } from './entry'
import { FX_TRANSITIONS } from './transitionEntries'

export const FX_CATALOG: readonly FxCatalogEntry[] = [...FX_EFFECTS, ...FX_TRANSITIONS]

const byKey = new Map(FX_CATALOG.map(entry => [entry.key, entry]))

/** Drawn from the pattern art. */
export const ATMOS_KINDS = ['snow', 'rain', 'spotlight', 'fog', 'bokeh'] as const
export type AtmosKind = (typeof ATMOS_KINDS)[number]

/** Work on the pixels of a title or shape. */
export const CANVAS_FX_KINDS = ['dissolve', 'smoke', 'shine', 'glitch', 'neon'] as const
export type CanvasFxKind = (typeof CANVAS_FX_KINDS)[number]

export function isAtmosFx(key: string): key is AtmosKind {
  return (ATMOS_KINDS as readonly string[]).includes(key)
}

export function isCanvasFx(key: string): key is CanvasFxKind {
  return (CANVAS_FX_KINDS as readonly string[]).includes(key)
}

export function fxEntry(key: string): FxCatalogEntry | undefined {
  return byKey.get(key)
}

/** The entry of a timed effect; transitions and unknown keys have none. */
export function effectEntry(key: string): FxCatalogEntry | undefined {
  const entry = byKey.get(key)
  return entry?.kind === 'effect' ? entry : undefined
}

export function effectsForLayer(layer: FxLayer | null | undefined): FxCatalogEntry[] {
  return layer ? FX_EFFECTS.filter(entry => entry.layers.includes(layer)) : []
}

/** The clip's effects of one mode, in the clip's order. */
export function fxSpansOfMode(clip: Pick<EditorClip, 'fx'>, mode: FxMode): FxSpan[] {
  return clip.fx?.filter(span => effectEntry(span.type)?.mode === mode) ?? []
}

/** The entrances and exits of a clip that its layer shows: it may have brought some that the main layer doesn't have. */
export function rampSpans(clip: Pick<EditorClip, 'fx'>, layer: FxLayer): FxSpan[] {
  const spans = fxSpansOfMode(clip, 'ramp')
  return layer === 'main' ? spans.filter(({ type }) => effectEntry(type)?.layers.includes(layer)) : spans
}

export function fxDefaults(entry: Pick<FxCatalogEntry, 'params'>): Record<string, number | string> {
  return Object.fromEntries(entry.params.map(param => [param.key, param.default]))
}

function fits(param: FxParam, value: unknown): value is number | string {
  if (param.kind === 'choice') return param.choices?.some(choice => choice.value === value) ?? false
  return typeof value === (param.kind === 'range' ? 'number' : 'string')
}

/** The entry's settings with those given values that it understands: what survives a change of type. */
export function fxParams(
  entry: Pick<FxCatalogEntry, 'params'>,
  given: FxParams,
): Record<string, number | string> {
  const settings = fxDefaults(entry)
  for (const param of entry.params) {
    const value = given[param.key]
    if (fits(param, value)) settings[param.key] = value
  }
  return settings
}

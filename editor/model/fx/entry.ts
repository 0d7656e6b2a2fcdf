import type { FxParamValue } from '../types'

/** Where an effect can go: the main picture, a picture above it, a title or a shape. */
export type FxLayer = 'main' | 'video' | 'text' | 'shape'
export type FxPhase = 'in' | 'out' | 'between'

/** "ramp" changes one way over its span, as an entrance or exit; "presence" is on for the span. */
export type FxMode = 'ramp' | 'presence'

interface FxChoice {
  value: string
  label: string
  icon: string
}

/** One setting of an effect. */
export interface FxParam {
  key: string
  label: string
  kind: 'range' | 'choice' | 'color'
  min?: number
  max?: number
  step?: number
  choices?: readonly FxChoice[]
  default: number | string
  hint?: string
}

export type FxParams = Record<string, FxParamValue>

export interface FxCatalogEntry {
  key: string
  kind: 'effect' | 'transition'
  title: string
  category: string
  /** Search words. */
  tags: readonly string[]
  description: string
  /** The first is its main one. */
  phases: readonly FxPhase[]
  layers: readonly FxLayer[]
  defaultMs: number
  icon: string
  params: readonly FxParam[]
  mode: FxMode
  /** Transitions only: the clip transition that the settings name. */
  transitionType?: (params: FxParams) => string
}

export const FX_PHASES: readonly { key: FxPhase; label: string; hint: string }[] = [
  { key: 'in', label: 'In', hint: 'Bringing something on' },
  { key: 'out', label: 'Out', hint: 'Taking something off' },
  { key: 'between', label: 'In between', hint: 'While it is on screen, and between clips' },
]

/*
 * Catalogue of the look effects, with ready-made stacks and duotone colours. LOOK_EFFECTS is the
 * source of the effect names: LookKind is derived from it, isLook checks against it, and the
 * filter chain needs a builder for each name. The lists supply choices and defaults, while
 * activeLookEffects narrows the effects stored on a clip to those worth drawing.
 */
import { MAX_LOOK_EFFECTS } from '../limits'
import type { EditorClip, LookEffect } from '../types'

export interface LookEffectEntry {
  /**
   * The value that a LookEffect carries as its `type`.
   */
  key: string
  label: string
  icon: string
  hint: string
  /** Amount of a newly added effect. */
  defaultAmount: number
}

/**
 * `as const` keeps each key as a literal so that LookKind can be read from it, while `satisfies`
 * still checks the entries. With a plain LookEffectEntry[] annotation LookKind would widen to
 * string.
 */
export const LOOK_EFFECTS = [
  { key: 'grain', label: 'Film grain', icon: 'mdi-grain', hint: 'Organic texture', defaultAmount: 0.4 },
  {
    key: 'vignette',
    label: 'Vignette',
    icon: 'mdi-circle-box-outline',
    hint: 'Darkened corners',
    defaultAmount: 0.5,
  },
  {
    key: 'aberration',
    label: 'RGB split',
    icon: 'mdi-blur-linear',
    hint: 'Chromatic fringe',
    defaultAmount: 0.4,
  },
  {
    key: 'scanlines',
    label: 'Scanlines',
    icon: 'mdi-monitor-shimmer',
    hint: 'CRT lines',
    defaultAmount: 0.4,
  },
  { key: 'glow', label: 'Dreamy glow', icon: 'mdi-blur-radial', hint: 'Soft bloom', defaultAmount: 0.45 },
  { key: 'duotone', label: 'Duotone', icon: 'mdi-invert-colors', hint: 'Two-colour map', defaultAmount: 0.8 },
  {
    key: 'posterize',
    label: 'Posterize',
    icon: 'mdi-image-filter-black-white',
    hint: 'Flat colour bands',
    defaultAmount: 0.5,
  },
  { key: 'blur', label: 'Soft blur', icon: 'mdi-blur', hint: 'Defocus', defaultAmount: 0.35 },
  {
    key: 'sharpen',
    label: 'Sharpen',
    icon: 'mdi-image-filter-center-focus-strong',
    hint: 'Crisp detail',
    defaultAmount: 0.4,
  },
  {
    key: 'cinema-bars',
    label: 'Cinema bars',
    icon: 'mdi-crop-landscape',
    hint: 'Letterbox',
    defaultAmount: 0.5,
  },
  {
    key: 'light-leak',
    label: 'Light leak',
    icon: 'mdi-white-balance-sunny',
    hint: 'Warm film flare',
    defaultAmount: 0.5,
  },
] as const satisfies readonly LookEffectEntry[]

/**
 * A new key in the catalogue widens this type, and the table of builders then fails to compile
 * until it has an entry for that key.
 */
export type LookKind = (typeof LOOK_EFFECTS)[number]['key']

/**
 * A clip's effect type is a plain string, so it has to pass here before it can index the builders;
 * the filter chain skips names that it doesn't know.
 */
export const isLook = (type: string): type is LookKind => LOOK_EFFECTS.some(({ key }) => key === type)

export interface EffectStack {
  key: string
  label: string
  /**
   * Applied in this order, each effect working on the result of the one before. In the VHS stack
   * the scanlines lie over the split colours and the grain over both.
   */
  effects: LookEffect[]
}

/** Choosing a stack replaces all look effects of a clip. */
export const EFFECT_STACKS: readonly EffectStack[] = [
  {
    key: 'vhs',
    label: 'VHS',
    effects: [
      { type: 'aberration', amount: 0.35 },
      { type: 'scanlines', amount: 0.45 },
      { type: 'grain', amount: 0.5 },
    ],
  },
  {
    key: 'glitch',
    label: 'Glitch',
    effects: [
      { type: 'aberration', amount: 0.85 },
      { type: 'scanlines', amount: 0.3 },
      { type: 'grain', amount: 0.35 },
    ],
  },
  {
    key: 'dream',
    label: 'Dreamcore',
    effects: [
      { type: 'glow', amount: 0.6 },
      { type: 'grain', amount: 0.25 },
      { type: 'vignette', amount: 0.35 },
    ],
  },
  {
    key: 'film',
    label: 'Old Film',
    effects: [
      { type: 'grain', amount: 0.55 },
      { type: 'vignette', amount: 0.5 },
      { type: 'light-leak', amount: 0.4 },
    ],
  },
]

/**
 * The order matters: black maps to the first colour and white to the second, with greys in between
 * by their luma.
 */
export const DEFAULT_DUOTONE: readonly [shadows: string, highlights: string] = ['#0b1e3d', '#ff4d6d']

/** The colours that an effect's settings name; the usual one for each that they leave out. */
export function duotoneColors({ shadow, highlight }: Readonly<Record<string, unknown>>): [string, string] {
  // An empty string counts as left out, as does a value that is not a string.
  const colorOr = (value: unknown, standard: string) =>
    typeof value === 'string' && value ? value : standard
  return [colorOr(shadow, DEFAULT_DUOTONE[0]), colorOr(highlight, DEFAULT_DUOTONE[1])]
}

/** The first pair is the one of a new duotone. */
export const DUOTONE_PALETTES: readonly { key: string; label: string; colors: readonly [string, string] }[] =
  [
    { key: 'crimson', label: 'Navy / Crimson', colors: DEFAULT_DUOTONE },
    { key: 'violet', label: 'Violet / Teal', colors: ['#2b1055', '#4de8c2'] },
    { key: 'sunset', label: 'Plum / Gold', colors: ['#3a1c4f', '#ffb347'] },
    { key: 'mono-blue', label: 'Ink / Ice', colors: ['#0a1a2f', '#d7ecff'] },
  ]

/** The look effects of a clip that can be seen. */
export function activeLookEffects(clip: Pick<EditorClip, 'effects'>): LookEffect[] {
  // Invisible effects go before the cap, so they take no place in it. With a cap of four, one
  // effect at amount 0 followed by four visible ones yields all four, whereas
  // lookEffectFilterChain given the raw list would draw three.
  const visible = clip.effects?.filter(({ type, amount }) => typeof type === 'string' && amount > 0.001)
  return visible?.slice(0, MAX_LOOK_EFFECTS) ?? []
}

import type { LayerEffects } from '../../model/types'

export const SHADOW_NAMES: readonly { key: keyof LayerEffects; label: string }[] = [
  { key: 'dropShadow', label: 'Drop shadow' },
  { key: 'innerShadow', label: 'Inner shadow' },
  { key: 'outerGlow', label: 'Outer glow' },
  { key: 'innerGlow', label: 'Inner glow' },
]

export const SHADOW_PALETTE: readonly string[] = [
  '#000000',
  '#FFFFFF',
  '#F5B914',
  '#F76B15',
  '#E5484D',
  '#E93D82',
  '#8E4EC6',
  '#0D44E1',
  '#14B8A9',
  '#39FF14',
]

/** The sliders of a shadow or glow; those that it has no value for are left out. */
export const SHADOW_SLIDERS = [
  { key: 'xPct', label: 'Across', min: -6, max: 6 },
  { key: 'yPct', label: 'Down', min: -6, max: 6 },
  { key: 'blurPct', label: 'Blur', min: 0, max: 8 },
  { key: 'sizePct', label: 'Size', min: 0, max: 8 },
  { key: 'spreadPct', label: 'Spread', min: 0, max: 4 },
] as const

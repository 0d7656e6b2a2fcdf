/*
 * Holds the ready-made colour grades: presets sorted into categories, and a shorter list of quick
 * filters. Each entry names only the values that it changes, and the rest comes from
 * GRADE_DEFAULTS, so each `color` is a complete grade that can be applied without merging. The
 * small helpers `line` and `curves` do the same for tone curves, filling the channels that an
 * entry leaves alone with identity curves.
 */
import type { ColorGrade, CurvePoint, GradeCurves } from '../types'
import { GRADE_DEFAULTS } from './grade'
import { identityCurves } from './toneCurve'

export const LOOK_CATEGORIES = [
  'Cinematic',
  'Warm',
  'Cool',
  'Retro',
  'Mono',
  'Vivid',
  'Night',
  'Soft',
] as const
/**
 * Taken from the list, so a preset with a category that is not in it fails to compile.
 */
export type LookCategory = (typeof LOOK_CATEGORIES)[number]

export interface LookPreset {
  key: string
  label: string
  category: LookCategory
  /**
   * A full grade, not a set of changes: values that the preset doesn't mention stand at their
   * defaults.
   */
  color: ColorGrade
}

export function makeLook(
  key: string,
  label: string,
  category: LookCategory,
  values: Partial<ColorGrade>,
): LookPreset {
  // The merge is shallow and later keys win. `curves` is therefore replaced as a whole, and a
  // value given explicitly as undefined would overwrite its default, so leave a key out instead.
  return { key, label, category, color: { ...GRADE_DEFAULTS, ...values } }
}

/**
 * Points are pairs of input and output within 0..1, written from dark to bright.
 */
const line = (...points: [x: number, y: number][]): CurvePoint[] => points.map(([x, y]) => ({ x, y }))
/**
 * Completes the set of curves, since the shallow merge in makeLook would otherwise leave a grade
 * without the channels that are not bent.
 */
const curves = (bent: Partial<GradeCurves>): GradeCurves => ({ ...identityCurves(), ...bent })

/**
 * Grouped by category, in the order of LOOK_CATEGORIES. Positive temperature warms and negative
 * cools, in line with autoColorGrade, which answers a surplus of blue with a positive value. A
 * saturation of -1 marks the Mono looks, while Sepia stops at -0.72 and keeps some colour for its
 * warmth to act on. Curves that start above 0 and end below 1 give faded looks: Matte Film maps
 * black to 0.1 and white to 0.95. Teal & Orange bends only blue, which lifts it in the shadows and
 * lowers it in the highlights, against an overall warm temperature.
 */
export const LOOK_PRESETS: readonly LookPreset[] = [
  makeLook('teal-orange', 'Teal & Orange', 'Cinematic', {
    contrast: 0.14,
    saturation: 0.12,
    temperature: 0.22,
    curves: curves({ b: line([0, 0.08], [0.5, 0.48], [1, 0.9]) }),
  }),
  makeLook('blockbuster', 'Blockbuster', 'Cinematic', {
    contrast: 0.24,
    saturation: 0.08,
    temperature: 0.1,
    shadows: -0.1,
  }),
  makeLook('matte-film', 'Matte Film', 'Cinematic', {
    contrast: -0.1,
    saturation: -0.1,
    curves: curves({ master: line([0, 0.1], [0.5, 0.52], [1, 0.95]) }),
  }),
  makeLook('emerald', 'Emerald Moody', 'Cinematic', {
    contrast: 0.12,
    saturation: -0.06,
    temperature: -0.08,
    tint: -0.22,
    shadows: -0.06,
  }),
  makeLook('golden-hour', 'Golden Hour', 'Warm', {
    exposure: 0.08,
    saturation: 0.12,
    temperature: 0.42,
    highlights: 0.08,
  }),
  makeLook('honey', 'Honey', 'Warm', { saturation: 0.06, temperature: 0.3, tint: 0.08, shadows: 0.06 }),
  makeLook('amber-evening', 'Amber Evening', 'Warm', {
    exposure: -0.06,
    contrast: 0.14,
    temperature: 0.34,
    shadows: -0.08,
  }),
  makeLook('nordic', 'Nordic', 'Cool', { contrast: 0.06, saturation: -0.14, temperature: -0.26 }),
  makeLook('arctic', 'Arctic Blue', 'Cool', {
    exposure: 0.06,
    saturation: 0.04,
    temperature: -0.38,
    highlights: 0.08,
  }),
  makeLook('steel', 'Steel', 'Cool', { contrast: 0.16, saturation: -0.22, temperature: -0.16, tint: 0.06 }),
  makeLook('super8', 'Super 8', 'Retro', {
    contrast: -0.06,
    saturation: -0.08,
    temperature: 0.24,
    curves: curves({ master: line([0, 0.08], [0.5, 0.5], [1, 0.92]) }),
  }),
  makeLook('fade-70s', "'70s Fade", 'Retro', {
    saturation: -0.16,
    temperature: 0.18,
    tint: 0.1,
    curves: curves({ master: line([0, 0.12], [0.5, 0.5], [1, 0.9]) }),
  }),
  makeLook('polaroid', 'Polaroid', 'Retro', {
    exposure: 0.1,
    contrast: -0.14,
    saturation: -0.1,
    temperature: 0.08,
    tint: -0.06,
  }),
  makeLook('sepia', 'Sepia', 'Retro', { contrast: 0.06, saturation: -0.72, temperature: 0.5 }),
  makeLook('noir', 'Noir', 'Mono', { contrast: 0.34, saturation: -1, shadows: -0.12 }),
  makeLook('silver', 'Silver Screen', 'Mono', { contrast: 0.12, saturation: -1, highlights: 0.08 }),
  makeLook('soft-bw', 'Soft B&W', 'Mono', {
    contrast: -0.06,
    saturation: -1,
    curves: curves({ master: line([0, 0.08], [0.5, 0.5], [1, 0.94]) }),
  }),
  makeLook('punchy', 'Punchy', 'Vivid', { contrast: 0.28, saturation: 0.3, shadows: -0.1 }),
  makeLook('tropic', 'Tropic', 'Vivid', { exposure: 0.05, saturation: 0.34, temperature: 0.14 }),
  makeLook('pop-art', 'Pop Art', 'Vivid', { contrast: 0.3, saturation: 0.5 }),
  makeLook('neon-nights', 'Neon Nights', 'Night', {
    contrast: 0.18,
    saturation: 0.24,
    temperature: -0.2,
    tint: 0.16,
    shadows: -0.1,
  }),
  makeLook('cyberpunk', 'Cyberpunk', 'Night', {
    contrast: 0.22,
    saturation: 0.3,
    temperature: -0.12,
    tint: 0.34,
    shadows: -0.14,
  }),
  makeLook('day-for-night', 'Day for Night', 'Night', {
    exposure: -0.3,
    contrast: 0.12,
    saturation: -0.18,
    temperature: -0.3,
  }),
  makeLook('pastel', 'Pastel', 'Soft', {
    exposure: 0.08,
    contrast: -0.16,
    saturation: -0.08,
    temperature: 0.06,
  }),
  makeLook('cream-dream', 'Cream Dream', 'Soft', {
    exposure: 0.12,
    contrast: -0.2,
    saturation: -0.12,
    temperature: 0.16,
    highlights: 0.1,
  }),
]

/**
 * Merges like makeLook but without a category. 'none' passes no values and so equals
 * GRADE_DEFAULTS, which makes choosing it a reset of the grade. The keys are separate from those
 * of LOOK_PRESETS even where labels agree: 'punch' here and 'punchy' there are both called Punchy,
 * yet differ in saturation, 0.25 against 0.3, and in shadows.
 */
const filter = (key: string, label: string, values: Partial<ColorGrade>) => ({
  key,
  label,
  color: { ...GRADE_DEFAULTS, ...values } as ColorGrade,
})

/** One-click filters; the assistant offers the same keys. */
export const QUICK_FILTERS: readonly { key: string; label: string; color: ColorGrade }[] = [
  filter('none', 'Original', {}),
  filter('warm', 'Warm', { temperature: 0.35, saturation: 0.1, shadows: 0.06 }),
  filter('cool', 'Cool', { temperature: -0.35, saturation: 0.05, highlights: 0.06 }),
  filter('punch', 'Punchy', { contrast: 0.28, saturation: 0.25, shadows: -0.12 }),
  filter('matte', 'Matte', {
    contrast: -0.12,
    saturation: -0.12,
    curves: curves({ master: line([0, 0.12], [0.5, 0.52], [1, 0.94]) }),
  }),
  filter('cinematic', 'Cinematic', {
    contrast: 0.18,
    saturation: -0.05,
    temperature: 0.12,
    curves: curves({ b: line([0, 0.08], [0.5, 0.5], [1, 0.92]), r: line([0, 0], [0.5, 0.53], [1, 1]) }),
  }),
  filter('bw', 'Black & white', { saturation: -1, contrast: 0.15 }),
  filter('bright', 'Bright', { exposure: 0.22, shadows: 0.15, saturation: 0.06 }),
]

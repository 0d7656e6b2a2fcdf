/*
 * Translates between the pixel size of a composition and the two choices offered for it, aspect
 * ratio and resolution. The current functions name a size by its nearest preset, so odd sizes get
 * a name too; the sizeOf functions go the other way and return even sides.
 */
import { ASPECT_PRESETS } from '../../model/aspects'
import type { AspectKey, EditorComposition } from '../../model/types'

type Size = Pick<EditorComposition, 'width' | 'height'>

/** Named by the shorter side of the picture. */
export const RESOLUTION_TIERS = [
  { value: 480, label: '480p' },
  { value: 720, label: '720p — HD' },
  { value: 1080, label: '1080p — Full HD' },
  { value: 2160, label: '2160p — 4K' },
] as const

export const FRAME_RATES = [24, 25, 30, 50, 60] as const

/** The earlier of two that are equally near wins. */
function nearest<T>(entries: readonly T[], distance: (entry: T) => number): T | undefined {
  // toSorted copies the list and is stable, so ties keep their order; an empty list gives
  // undefined.
  return entries.toSorted((a, b) => distance(a) - distance(b))[0]
}

export function currentAspect({ width, height }: Size): AspectKey {
  const exact = ASPECT_PRESETS.find(preset => preset.width === width && preset.height === height)
  const ratio = width / height
  return (
    (exact ?? nearest(ASPECT_PRESETS, preset => Math.abs(preset.width / preset.height - ratio)))?.key ??
    '16:9'
  )
}

export function currentTier({ width, height }: Size): number {
  const short = Math.min(width, height)
  return nearest(RESOLUTION_TIERS, ({ value }) => Math.abs(value - short))?.value ?? 1080
}

/** Video encoders want even sides. */
export function evenPixels(value: number): number {
  const rounded = Math.round(value)
  // Steps down from an odd number: 853.33 becomes 853, then 852.
  return rounded - (rounded % 2)
}

export function sizeOfAspect(key: AspectKey, tier: number): Size | null {
  const preset = ASPECT_PRESETS.find(entry => entry.key === key)
  if (!preset) return null
  // Takes the shorter side of a preset to be 1080.
  const scale = tier / 1080
  return { width: evenPixels(preset.width * scale), height: evenPixels(preset.height * scale) }
}

export function sizeOfTier({ width, height }: Size, tier: number): Size {
  const ratio = width / height
  // The tier becomes the shorter side: the height of wide and square pictures, the width of tall
  // ones.
  return ratio >= 1
    ? { width: evenPixels(tier * ratio), height: evenPixels(tier) }
    : { width: evenPixels(tier), height: evenPixels(tier / ratio) }
}

/*
 * Names the patterns that effects need and draws them as SVG. patternKeys collects the keys for a
 * set of clips, and patternSvgFor takes a key apart again to draw its picture. The key is the only
 * link between the two, so a change to its format has to be made in the key functions and in the
 * parsing alike.
 */
import { ATMOS_LAYERS, ATMOS_TILES } from '../../model/fx/atmosphere'
import { isAtmosFx } from '../../model/fx/catalog'
import { noiseFieldSvg, spotlightPoolSvg } from '../../model/fx/patternArt'
import { fxStrength } from '../../model/fx/span'
import { spotlightPoolSize } from '../../model/fx/spotlight'
import { activeLookEffects } from '../../model/look/lookEffects'
import { lightLeakSvg, scanlinesSvg, vignetteSvg } from '../../model/look/lookPictures'
import { clamp, num } from '../../model/numbers'
import type { EditorClip, EditorComposition, FxSpan } from '../../model/types'

/**
 * Pictures that effects lay over the footage. A short key names each, such as "vignette:0.500"; the page
 * draws them before a render.
 */

const lookPictures = { vignette: vignetteSvg, scanlines: scanlinesSvg, 'light-leak': lightLeakSvg }

export const NOISE_KEY = 'fxnoise'
export const tileKey = (tile: string) => `fx:${tile}`
export const poolKey = (diameter: number) => `fxpool:${num(diameter)}`
/**
 * Rounding lets strengths that are nearly equal, such as 0.5 and 0.5001, share one picture.
 */
export const lookKey = (type: string, amount: number) => `${type}:${num(clamp(amount, 0, 1), 3)}`

function spanKeys(span: FxSpan, width: number, height: number): string[] {
  const { type } = span
  const strength = fxStrength(span)
  if (isAtmosFx(type)) {
    // The pool's size follows from the frame and the strength, so its diameter is the key; other
    // atmosphere effects use tiles that don't depend on either.
    return type === 'spotlight'
      ? [poolKey(spotlightPoolSize(width, height, strength))]
      : ATMOS_LAYERS[type].map(({ field }) => tileKey(field))
  }
  // Both effects share one noise picture, whatever their strength.
  if (type === 'dissolve' || type === 'smoke') return [NOISE_KEY]
  // Types without a drawn pattern need no key.
  return Object.hasOwn(lookPictures, type) ? [lookKey(type, strength)] : []
}

/** The patterns that clips need, each once. */
export function patternKeys({
  clips,
  width,
  height,
}: { clips: readonly EditorClip[] } & Pick<EditorComposition, 'width' | 'height'>): string[] {
  const keys = clips.flatMap(clip => [
    ...activeLookEffects(clip)
      .filter(({ type }) => Object.hasOwn(lookPictures, type))
      .map(({ type, amount }) => lookKey(type, amount)),
    ...(clip.fx ?? []).flatMap(span => spanKeys(span, width, height)),
  ])
  return [...new Set(keys)]
}

export function patternSvgFor(key: string, width: number, height: number): string | null {
  // This key has no colon and no value, so it is handled before the split.
  if (key === NOISE_KEY) return noiseFieldSvg(width, height)
  const [kind = '', value = ''] = key.split(':')
  if (kind === 'fx')
    return Object.hasOwn(ATMOS_TILES, value) ? ATMOS_TILES[value as keyof typeof ATMOS_TILES]() : null
  if (kind === 'fxpool') return spotlightPoolSvg(Number(value))
  if (!Object.hasOwn(lookPictures, kind)) return null
  // The strength comes back from the key, so the picture is drawn with the rounded value.
  return lookPictures[kind as keyof typeof lookPictures](width, height, Number(value))
}

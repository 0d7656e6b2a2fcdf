/*
 * Builds the markup of one SVG filter that draws shadows and glows around and inside a layer, and
 * works out how much room they need. Small helpers each write one primitive and name its result;
 * the four part builders chain them by those names, and `effectsSvgFilter` merges the chosen
 * parts. The result names carry a prefix per effect because all chains share one filter. Margin
 * and filter must be given the same `unitPx`, or the room will not match what is drawn.
 */
import { hasLayerEffects } from '../../model/look/layerEffects'
import { floodPrimitive, svgNumber } from '../../model/look/svgText'
import type { LayerEffects, LayerGlow, LayerShadow } from '../../model/types'
import { escapeMarkup } from './escapeMarkup'

/** Lengths of effects are percentages; `unitPx` is the length of one percent in pixels. */

type EffectsOrNone = LayerEffects | null | undefined

/**
 * A missing effect and one with zero opacity count alike as not shown, so neither takes up room
 * nor adds primitives.
 */
const shows = <T extends { opacity: number }>(part: T | null | undefined): part is T =>
  (part?.opacity ?? 0) > 0

/** Whole pixels that a picture needs around its content so that nothing of the effects is cut off. */
export function effectsMargin(effects: EffectsOrNone, unitPx: number): number {
  if (!hasLayerEffects(effects)) return 0
  const { dropShadow, outerGlow } = effects
  // The margin is the same on all sides, so the larger offset counts, whatever its direction.
  // Offsets of 4 and 4 with a blur of 2 reach 4 + 3 * 2 = 10 percent, or 102 pixels at 10 pixels
  // per percent.
  const shadow = shows(dropShadow)
    ? Math.max(Math.abs(dropShadow.xPct), Math.abs(dropShadow.yPct)) + 3 * dropShadow.blurPct
    : 0
  const glow = shows(outerGlow) ? outerGlow.spreadPct + 3 * outerGlow.sizePct : 0
  // The 2 extra pixels are added even if only inner effects are present and the reach is zero.
  return Math.ceil(Math.max(shadow, glow) * unitPx) + 2
}

/**
 * The standard deviation is half the given size, so the margin's three sizes cover six deviations.
 * A negative size counts as zero, since a deviation must not be negative.
 */
const blur = (input: string, sizePct: number, unitPx: number, result: string) =>
  `<feGaussianBlur in="${input}" stdDeviation="${svgNumber(Math.max(0, sizePct * unitPx) / 2)}" result="${result}"/>`

const offset = (input: string, dx: number, dy: number, result: string) =>
  `<feOffset in="${input}" dx="${svgNumber(dx)}" dy="${svgNumber(dy)}" result="${result}"/>`

/**
 * Keeps `input` only as far as `shape` is opaque. With a flood as input, this paints the shape's
 * alpha in the flood's colour.
 */
const keepInside = (input: string, shape: string, result: string) =>
  `<feComposite in="${input}" in2="${shape}" operator="in" result="${result}"/>`

/**
 * The table maps alpha 0 to 1 and 1 to 0, so what was outside the shape becomes solid.
 */
const invert = (input: string, result: string) =>
  `<feComponentTransfer in="${input}" result="${result}"><feFuncA type="table" tableValues="1 0"/></feComponentTransfer>`

function spread(operator: 'dilate' | 'erode', { spreadPct }: LayerGlow, unitPx: number, result: string) {
  const radius = spreadPct * unitPx
  // With next to no spread the alpha is passed on by an offset of zero, so that the next primitive
  // still finds `result` under its name.
  if (radius <= 0.01) return offset('SourceAlpha', 0, 0, result)
  return `<feMorphology in="SourceAlpha" operator="${operator}" radius="${svgNumber(radius)}" result="${result}"/>`
}

const dropShadowPart = ({ color, opacity, xPct, yPct, blurPct }: LayerShadow, unitPx: number) =>
  blur('SourceAlpha', blurPct, unitPx, 'dsB') +
  offset('dsB', xPct * unitPx, yPct * unitPx, 'dsO') +
  floodPrimitive(color, opacity, 'dsC') +
  keepInside('dsC', 'dsO', 'ds')

const outerGlowPart = (glow: LayerGlow, unitPx: number) =>
  spread('dilate', glow, unitPx, 'ogS') +
  blur('ogS', glow.sizePct, unitPx, 'ogB') +
  floodPrimitive(glow.color, glow.opacity, 'ogC') +
  keepInside('ogC', 'ogB', 'og')

/**
 * The shadow is cast by the surroundings: the inverted alpha is blurred and shifted so that it
 * reaches over the edge. The last step cuts away whatever lies outside the layer.
 */
const innerShadowPart = ({ color, opacity, xPct, yPct, blurPct }: LayerShadow, unitPx: number) =>
  invert('SourceAlpha', 'isI') +
  blur('isI', blurPct, unitPx, 'isB') +
  offset('isB', xPct * unitPx, yPct * unitPx, 'isO') +
  floodPrimitive(color, opacity, 'isC') +
  keepInside('isC', 'isO', 'isS') +
  keepInside('isS', 'SourceAlpha', 'is')

/**
 * Eroding before inverting widens the solid outside by the spread, which leaves a rim within the
 * edge: a spread of 5 at one pixel per percent gives a rim of 5 pixels. The blur then softens it
 * inwards.
 */
const innerGlowPart = (glow: LayerGlow, unitPx: number) =>
  spread('erode', glow, unitPx, 'igE') +
  invert('igE', 'igI') +
  blur('igI', glow.sizePct, unitPx, 'igB') +
  floodPrimitive(glow.color, glow.opacity, 'igC') +
  keepInside('igC', 'igB', 'igS') +
  keepInside('igS', 'SourceAlpha', 'ig')

/** Shadows and glows with their layer, or only those that lie under it, or only those over it. */
export type EffectsPart = 'all' | 'under' | 'over'

export function effectsSvgFilter(
  id: string,
  effects: LayerEffects,
  unitPx: number,
  part: EffectsPart = 'all',
): string {
  const { dropShadow, outerGlow, innerShadow, innerGlow } = effects
  // The order is the painting order, as `feMerge` puts later nodes on top: drop shadow, outer
  // glow, the layer itself, inner shadow, inner glow.
  const layers: { name: string; primitives: string }[] = []
  if (part !== 'over') {
    if (shows(dropShadow)) layers.push({ name: 'ds', primitives: dropShadowPart(dropShadow, unitPx) })
    if (shows(outerGlow)) layers.push({ name: 'og', primitives: outerGlowPart(outerGlow, unitPx) })
  }
  // `SourceGraphic` is built into SVG and needs no primitives. It is left out for `under` and
  // `over`, so those hold the effects alone.
  if (part === 'all') layers.push({ name: 'SourceGraphic', primitives: '' })
  if (part !== 'under') {
    if (shows(innerShadow)) layers.push({ name: 'is', primitives: innerShadowPart(innerShadow, unitPx) })
    if (shows(innerGlow)) layers.push({ name: 'ig', primitives: innerGlowPart(innerGlow, unitPx) })
  }
  // The region reaches one full box beyond each side, since the default of 10 percent could cut
  // effects off. Filters compute in linear RGB unless told otherwise, which would change how blurs
  // and half-transparent colours blend.
  return (
    `<filter id="${escapeMarkup(id)}" x="-100%" y="-100%" width="300%" height="300%" color-interpolation-filters="sRGB">` +
    layers.map(({ primitives }) => primitives).join('') +
    `<feMerge>${layers.map(({ name }) => `<feMergeNode in="${name}"/>`).join('')}</feMerge></filter>`
  )
}

/*
 * Finds the shadows and glows that a clip shows at a given time, and mixes two sets of them.
 * layerEffectsAt looks for a pair of keyframes around the time and hands their effects to
 * lerpLayerEffects, which mixes part by part; without such a pair it takes the effects of the text
 * or shape itself. Either way a set with no visible part comes out as undefined, so callers need
 * only one check.
 */
import { fieldProgress, keyframeSegmentAt } from '../motion/keyframes'
import { lerp } from '../numbers'
import type { EditorClip, LayerEffects, LayerGlow, LayerShadow } from '../types'
import { mixColor } from './color'

type Part = keyof LayerEffects
type OrNone<T> = T | null | undefined

/** The parts in the order in which they are listed and drawn. */
const LAYER_EFFECT_PARTS: readonly { key: Part; label: string }[] = [
  { key: 'dropShadow', label: 'Shadow' },
  { key: 'innerShadow', label: 'Inner shadow' },
  { key: 'outerGlow', label: 'Glow' },
  { key: 'innerGlow', label: 'Inner glow' },
]

/** What a part looks like when it is switched on. */
export const LAYER_EFFECT_DEFAULTS = {
  dropShadow: { color: '#000000', opacity: 0.6, xPct: 0.3, yPct: 0.6, blurPct: 1.2 },
  innerShadow: { color: '#000000', opacity: 0.6, xPct: 0.2, yPct: 0.4, blurPct: 0.8 },
  outerGlow: { color: '#FFFFFF', opacity: 0.85, sizePct: 1.6, spreadPct: 0.3 },
  innerGlow: { color: '#FFFFFF', opacity: 0.8, sizePct: 1.2, spreadPct: 0.2 },
} as const satisfies Record<Part, LayerShadow | LayerGlow>

/**
 * A part counts as visible only above an opacity of 0.001, so one that has faded out drops away
 * although its settings are still there.
 */
const visibleParts = (effects: OrNone<LayerEffects>) =>
  LAYER_EFFECT_PARTS.filter(({ key }) => (effects?.[key]?.opacity ?? 0) > 0.001)

export function hasLayerEffects(effects: OrNone<LayerEffects>): effects is LayerEffects {
  return visibleParts(effects).length > 0
}

export function layerEffectsLabel(effects: OrNone<LayerEffects>): string {
  return (
    visibleParts(effects)
      .map(part => part.label)
      .join(' · ') || 'None'
  )
}

/** Both sides of a mix; a missing one is the other side unseen, so that a part fades in and out. */
function sidesOf<T extends { opacity: number }>(from: OrNone<T>, to: OrNone<T>): [T, T] | null {
  // Colour, offsets and sizes are taken from the side that exists, so only the opacity moves. A
  // shadow of 0.6 that fades to nothing has 0.3 halfway, at the same place and blur.
  if (from) return [from, to ?? { ...from, opacity: 0 }]
  return to ? [{ ...to, opacity: 0 }, to] : null
}

export function lerpShadow(
  from: OrNone<LayerShadow>,
  to: OrNone<LayerShadow>,
  t: number,
): LayerShadow | null {
  // Null means that neither side has the part; it then stays null in the mixed set.
  const sides = sidesOf(from, to)
  if (!sides) return null
  const [a, b] = sides
  return {
    color: mixColor(a.color, b.color, t) ?? a.color,
    opacity: lerp(a.opacity, b.opacity, t),
    xPct: lerp(a.xPct, b.xPct, t),
    yPct: lerp(a.yPct, b.yPct, t),
    blurPct: lerp(a.blurPct, b.blurPct, t),
  }
}

export function lerpGlow(from: OrNone<LayerGlow>, to: OrNone<LayerGlow>, t: number): LayerGlow | null {
  const sides = sidesOf(from, to)
  if (!sides) return null
  const [a, b] = sides
  return {
    color: mixColor(a.color, b.color, t) ?? a.color,
    opacity: lerp(a.opacity, b.opacity, t),
    sizePct: lerp(a.sizePct, b.sizePct, t),
    spreadPct: lerp(a.spreadPct, b.spreadPct, t),
  }
}

export function lerpLayerEffects(
  from: OrNone<LayerEffects>,
  to: OrNone<LayerEffects>,
  t: number,
): LayerEffects | undefined {
  const mixed = {
    dropShadow: lerpShadow(from?.dropShadow, to?.dropShadow, t),
    innerShadow: lerpShadow(from?.innerShadow, to?.innerShadow, t),
    outerGlow: lerpGlow(from?.outerGlow, to?.outerGlow, t),
    innerGlow: lerpGlow(from?.innerGlow, to?.innerGlow, t),
  }
  return hasLayerEffects(mixed) ? mixed : undefined
}

/** The visible shadows and glows of a text or shape at a clip-relative time. */
export function layerEffectsAt(
  clip: Pick<EditorClip, 'keyframes' | 'text' | 'shape'>,
  t: number,
): LayerEffects | undefined {
  // Keyframes that don't mention effects are left out, so they don't interrupt a fade between two
  // that do. Null is kept: it passes this test and fades to or from nothing.
  const segment = keyframeSegmentAt(
    clip.keyframes?.filter(keyframe => keyframe.effects !== undefined) ?? [],
    t,
  )
  // Once keyframes apply, the effects of the text or shape are not consulted, even if the mix
  // turns out invisible.
  if (segment)
    return lerpLayerEffects(segment.a.effects, segment.b.effects, fieldProgress(segment, 'effects'))
  // Text goes before shape. The result is the clip's own object, not a copy.
  const base = clip.text?.effects ?? clip.shape?.effects
  return hasLayerEffects(base) ? base : undefined
}

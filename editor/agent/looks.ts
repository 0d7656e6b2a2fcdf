/*
 * Turns the loosely typed gradient, shadow and glow arguments of a tool call into the editor's own
 * values, and holds the schemas that announce those arguments. A gradient is read whole and stands
 * for itself, whereas effects are merged member by member over what is there already. Both readers
 * take `unknown` and check it again: a gradient without a usable type, stops or colours is
 * refused, while an effect member of the wrong type is passed over. Snake-case argument names
 * reach the model's names through two tables.
 */
import { LAYER_EFFECT_DEFAULTS } from '../model/look/layerEffects'
import { clamp } from '../model/numbers'
import { FONT_CATALOG, fontFamilyCss } from '../model/text/fonts'
import type { Gradient, LayerEffects } from '../model/types'
import { fieldsOf } from '../services/fieldsOf'
import { keysOf, listOf, number, oneOf, record, text, type Schema } from './schema'
import { refuseTool, standsInFor } from './toolRecord'

/** Gradients, shadows and glows as several tools take them. */

const orNull = (schema: Schema): Schema => ({ ...schema, type: ['object', 'null'] })

const GRADIENT_TYPES = ['linear', 'radial', 'conic'] as const

export const GRADIENT_SCHEMA: Schema = {
  ...orNull(
    record(
      {
        type: oneOf(GRADIENT_TYPES),
        angle_deg: number(),
        stops: {
          ...listOf(record({ offset: number(), color: text() }, ['offset', 'color'])),
          minItems: 2,
        },
      },
      ['type', 'stops'],
    ),
  ),
  description:
    'Takes the place of the flat colour; null removes it. Stops run from 0 to 1 along the gradient. The angle is as in CSS: 0 points up, 90 to the right.',
}

const SHADOW_SCHEMA = orNull(
  record({
    color: text(),
    opacity: number('0 to 1.'),
    x_pct: number('Offset across, in % of the frame height; negative is to the left.'),
    y_pct: number('Offset down, in % of the frame height.'),
    blur_pct: number('Softness, in % of the frame height.'),
  }),
)

const GLOW_SCHEMA = orNull(
  record({
    color: text(),
    opacity: number('0 to 1.'),
    size_pct: number('How far the glow reaches, in % of the frame height.'),
    spread_pct: number('How far it grows solid before it softens, in % of the frame height.'),
  }),
)

export const LAYER_EFFECTS_SCHEMA: Schema = {
  ...record({
    drop_shadow: SHADOW_SCHEMA,
    inner_shadow: SHADOW_SCHEMA,
    outer_glow: GLOW_SCHEMA,
    inner_glow: GLOW_SCHEMA,
  }),
  description:
    'Give only those to change; null removes one. Sizes are in % of the frame height, so they look the same at every resolution.',
}

export const FONT_SCHEMA = oneOf(
  keysOf(FONT_CATALOG),
  `Typeface: ${FONT_CATALOG.map(({ key, label }) => `${key} (${label})`).join(', ')}.`,
)

/** Names the typeface in which text of an unknown one is shown; empty for those of the catalogue. */
export function fontNote(key: string | undefined): string {
  if (!key || FONT_CATALOG.some(font => font.key === key)) return ''
  // An unknown key still resolves to some CSS family. The catalogue entry with that same CSS is
  // the typeface to name.
  const shown = FONT_CATALOG.find(({ css }) => css === fontFamilyCss(key))
  return standsInFor(key, 'typeface', shown?.key ?? 'another one')
}

export function readGradientArg(value: unknown): Gradient | null {
  if (value === null) return null
  const { type, stops, angle_deg: angle } = fieldsOf(value)
  if (!type || !Array.isArray(stops) || stops.length < 2)
    return refuseTool('A gradient needs a type and at least two stops.')
  const known =
    GRADIENT_TYPES.find(name => name === type) ??
    refuseTool(`"${String(type)}" is not a gradient type. Use linear, radial or conic.`)
  // `Number.isFinite` accepts real numbers only, so an angle of "45" counts as not given and
  // becomes 0 for conic, 90 for the other types.
  return {
    type: known,
    angleDeg: Number.isFinite(angle) ? Number(angle) : known === 'conic' ? 0 : 90,
    stops: stops.map(stop => {
      const { offset, color } = fieldsOf(stop)
      if (typeof color !== 'string' || !color) return refuseTool('Each stop of a gradient needs a `color`.')
      // An offset of 1.4 becomes 1, and a missing or unreadable one becomes 0. Stops keep the
      // order in which they came.
      return { offset: clamp(Number(offset) || 0, 0, 1), color }
    }),
  }
}

const PARTS = {
  drop_shadow: 'dropShadow',
  inner_shadow: 'innerShadow',
  outer_glow: 'outerGlow',
  inner_glow: 'innerGlow',
} as const

/** What an effect's members are called in arguments. */
const MEMBERS: Record<string, string> = {
  color: 'color',
  opacity: 'opacity',
  xPct: 'x_pct',
  yPct: 'y_pct',
  blurPct: 'blur_pct',
  sizePct: 'size_pct',
  spreadPct: 'spread_pct',
}

/** Lays the named shadows and glows over the present ones. Members that are not given stay as they are. */
export function mergeEffectsArg(value: unknown, current: LayerEffects | null | undefined): LayerEffects {
  const merged: LayerEffects = { ...current }
  const asked = fieldsOf(value)
  for (const [key, part] of Object.entries(PARTS)) {
    // An absent key leaves its effect as it is. A null goes on from here and is stored as null.
    if (!Object.hasOwn(asked, key)) continue
    const wanted = asked[key] === null ? null : fieldsOf(asked[key])
    const base = merged[part] ?? LAYER_EFFECT_DEFAULTS[part]
    // Walks the members of the base, not those of the argument, so unknown names are dropped and
    // the result has the base's full set. With a present opacity of 0.5 and xPct of 1, `{ opacity:
    // 0.8, x_pct: "2" }` gives 0.8 and leaves xPct at 1, since a string does not fit a number.
    const effect =
      wanted &&
      Object.fromEntries(
        Object.entries(base).map(([member, known]) => {
          const given = wanted[MEMBERS[member] ?? member]
          const fits = typeof given === typeof known && !Number.isNaN(given)
          return [member, fits ? given : known]
        }),
      )
    Object.assign(merged, { [part]: effect })
  }
  return merged
}

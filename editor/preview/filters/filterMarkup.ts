/*
 * Writes SVG filters as strings: primitives become elements, which are then wrapped in a filter
 * element with its region. The id and attribute values are escaped on the way, but content goes in
 * as it is and must already be markup.
 */
import type { FilterPrimitive } from '../../model/look/lookEffectFilter'
import { escapeMarkup } from '../../render/drawing/escapeMarkup'

const attributes = (attrs: Record<string, string>) =>
  Object.entries(attrs)
    .map(([name, value]) => ` ${name}="${escapeMarkup(value)}"`)
    .join('')

/**
 * Tables are written for red, green and blue only, so opacity passes unchanged.
 */
function primitiveMarkup({ tag, attrs, funcs }: FilterPrimitive): string {
  if (!funcs) return `<${tag}${attributes(attrs)}/>`
  const children = (['r', 'g', 'b'] as const).map(
    channel =>
      `<feFunc${channel.toUpperCase()} type="${funcs.type}" tableValues="${funcs[channel].join(' ')}"/>`,
  )
  return `<${tag}${attributes(attrs)}>${children.join('')}</${tag}>`
}

/**
 * Without sRGB, filters compute in linear light, and the same numbers would give other colours.
 */
export function filterElement(id: string, attrs: Record<string, string>, content: string): string {
  return (
    `<filter id="${escapeMarkup(id)}"${attributes(attrs)} color-interpolation-filters="sRGB">` +
    `${content}</filter>`
  )
}

/** Nothing is drawn outside of the filtered box, and nothing of what would lie there comes in. */
export const WHOLE_BOX = { x: '0', y: '0', width: '100%', height: '100%' }

export function filterMarkup(
  id: string,
  primitives: readonly FilterPrimitive[],
  region: Record<string, string> = {},
): string {
  return filterElement(id, region, primitives.map(primitiveMarkup).join(''))
}

import { gradeColorMatrix, gradeLut, isNeutralGrade } from '../../model/look/grade'
import { lookEffectFilterChain, type FilterPrimitive } from '../../model/look/lookEffectFilter'
import type { ColorGrade, LookEffect } from '../../model/types'
import { filterMarkup, WHOLE_BOX } from './filterMarkup'

/** What look effects cover, in stage pixels from the corner of the filtered box. */
export interface EffectArea {
  x: number
  y: number
  width: number
  height: number
  /** Which frame it is; grain looks different in each. */
  frame: number
}

function gradePrimitives(grade: ColorGrade): FilterPrimitive[] {
  return [
    {
      tag: 'feComponentTransfer',
      attrs: { in: 'SourceGraphic', result: 'toned' },
      funcs: { type: 'table', ...gradeLut(grade) },
    },
    {
      tag: 'feColorMatrix',
      attrs: { in: 'toned', type: 'matrix', values: gradeColorMatrix(grade).join(' '), result: 'graded' },
    },
  ]
}

/** A picture that moves aside leaves an empty strip behind; there it shows what was there before. */
function withoutGap(primitive: FilterPrimitive): FilterPrimitive[] {
  if (primitive.tag !== 'feOffset') return [primitive]
  const { in: still = '', result = '' } = primitive.attrs
  const moved = `${result}m`
  return [
    { ...primitive, attrs: { ...primitive.attrs, result: moved } },
    { tag: 'feComposite', attrs: { in: moved, in2: still, operator: 'over', result } },
  ]
}

/**
 * Look effects on a picture of the stage. They blend whole pictures over it, and blur its edges into nothing;
 * at the end the picture gets its own outline back, with colour up to the edge.
 */
function effectPrimitives(
  effects: readonly LookEffect[],
  area: EffectArea,
  source?: string,
): FilterPrimitive[] {
  const chain = lookEffectFilterChain(effects, area.width, area.height, source)
  const last = chain.at(-1)?.attrs.result
  if (!last) return []
  const own: Record<string, Record<string, string>> = {
    feImage: { x: String(area.x), y: String(area.y) },
    feTurbulence: { seed: String(area.frame) },
  }
  const placed = chain.flatMap(withoutGap).map(primitive => ({
    ...primitive,
    attrs: { ...primitive.attrs, ...own[primitive.tag] },
  }))
  const opaque = '1 0 0 0 0 0 1 0 0 0 0 0 1 0 0 0 0 0 0 1'
  return [
    ...placed,
    { tag: 'feColorMatrix', attrs: { in: last, type: 'matrix', values: opaque, result: 'filled' } },
    { tag: 'feComposite', attrs: { in: 'filled', in2: 'SourceAlpha', operator: 'in' } },
  ]
}

/** Grade and look effects of a clip as a filter; empty when they change nothing. */
export function lookFilter(
  id: string,
  grade: ColorGrade | null,
  effects: readonly LookEffect[],
  area: EffectArea,
): string {
  const graded = grade && !isNeutralGrade(grade) ? gradePrimitives(grade) : []
  const primitives = [...graded, ...effectPrimitives(effects, area, graded.at(-1)?.attrs.result)]
  return primitives.length > 0 ? filterMarkup(id, primitives, WHOLE_BOX) : ''
}

/** Washes a picture with white, from 0 to 1, but not its holes; empty when there is nothing to do. */
export function flashFilter(id: string, flash: number): string {
  if (flash <= 0) return ''
  const wash = [flash, 1]
  const funcs = { type: 'table', r: wash, g: wash, b: wash } as const
  return filterMarkup(id, [{ tag: 'feComponentTransfer', attrs: { in: 'SourceGraphic' }, funcs }], WHOLE_BOX)
}

/*
 * Turns a look effect with a strength from 0 to 1 into filters on a layer's stream.
 * lookEffectFilter clamps the strength, finds the look by its type and returns a copy of the layer
 * with the new stream. A look is either one row of filters, a blend of the picture with a changed
 * copy of itself, or a drawn pattern laid over it. Patterns are fetched by lookKey, the same
 * function that lists them for drawing, so both sides round the strength alike.
 */
import { DEFAULT_DUOTONE, isLook, type LookKind } from '../../model/look/lookEffects'
import { clamp, num } from '../../model/numbers'
import type { LookEffect } from '../../model/types'
import type { ChunkContext, Layer } from './chunkContext'
import { repeated } from './chunkContext'
import { TO_RGB, TO_YUV } from './colourSpace'
import { duotoneFilters } from './colourTables'
import { lookKey } from './patterns'

type Look = (context: ChunkContext, layer: Layer, amount: number, effect: LookEffect) => string

/** An effect that is one row of filters. */
const plainLook =
  (filters: (amount: number, layer: Layer) => string[]): Look =>
  ({ graph }, layer, amount) =>
    graph.chain(layer.stream, filters(amount, layer))

/** Blends the picture with a changed copy, in RGB. */
function blendCopy(
  { graph }: ChunkContext,
  stream: string,
  filters: readonly string[],
  blend: string,
): string {
  // The unchanged picture must be the first input, since the blend filter counts opacity from
  // there: with "screen" an opacity of 0 leaves that input as it is, with "normal" an opacity of 1
  // does.
  const [under, copy] = graph.split(graph.chain(stream, [TO_RGB]))
  return graph.chain([under, graph.chain(copy, filters)], [blend, TO_YUV])
}

/** Darkens by a grey picture, white being no change: black lies over the layer as thickly as the picture is dark. */
const darkenBy =
  (type: string): Look =>
  (context, layer, amount) => {
    const { graph, sources } = context
    const pattern = graph.still(sources.pattern(lookKey(type, amount)))
    const size = `${num(layer.w)}x${num(layer.h)}`
    // The negated pattern becomes the alpha of the black: white turns to 0 and changes nothing, a
    // grey of 128 turns to 127 and darkens by about half.
    const mask = graph.chain(pattern, ['format=gray', 'negate', `scale=${size.replace('x', ':')}`])
    const black = graph.chain([], [`color=black:s=${size}:r=${num(context.grid.fps)}`, 'format=yuv420p'])
    const shade = graph.chain([black, mask], ['alphamerge', repeated(context, layer.frames)])
    return graph.chain([layer.stream, shade], ['overlay=shortest=1'])
  }

const looks: Readonly<Record<LookKind, Look>> = {
  grain: plainLook(amount => [`noise=alls=${num(Math.round(28 * amount))}:allf=t+u`]),
  blur: plainLook((amount, { w }) => [`gblur=sigma=${num((amount * w) / 125, 2)}`]),
  sharpen: plainLook(amount => {
    // The filter takes whole numbers, so they are hundredths.
    const side = Math.round(180 * amount)
    // The nine numbers add up to 100, which the factor 0.01 brings back to 1, so even areas keep
    // their brightness. At 0.5 the side is 90 and the centre 460.
    const kernel = `0 ${-side} 0 ${-side} ${100 + 4 * side} ${-side} 0 ${-side} 0`
    const planes = [0, 1, 2].map(plane => `${plane}m='${kernel}':${plane}rdiv=0.01`)
    return [TO_RGB, `convolution=${planes.join(':')}`, TO_YUV]
  }),
  posterize: plainLook(amount => {
    // From 12 levels at no strength down to 3 at full strength.
    const levels = Math.max(3, Math.round(12 - 9 * amount))
    // Dividing by 256 keeps 255 in the top step. With 3 levels, 100 falls in step 1 and becomes
    // 127.5, while 255 falls in step 2 and stays 255.
    const steps = `'floor(val*${num(levels)}/256)*${num(255 / (levels - 1), 4)}'`
    return [TO_RGB, `lutrgb=r=${steps}:g=${steps}:b=${steps}`, TO_YUV]
  }),
  aberration: plainLook((amount, { w }) => {
    // Red and blue move in opposite directions, by at least one pixel so that a weak effect still
    // shows. At 0.5 and a width of 1280 that is 8 pixels.
    const shift = Math.max(1, Math.round(0.012 * amount * w))
    return [TO_RGB, `rgbashift=rh=${num(shift)}:bh=${num(-shift)}`, TO_YUV]
  }),
  'cinema-bars': plainLook((amount, { h }) => {
    // The bars cover the picture and don't squeeze it: at full strength and a height of 1080 they
    // are 130 pixels high and start at 0 and 950.
    const height = Math.max(2, Math.round(0.12 * amount * h))
    return [0, h - height].map(y => `drawbox=y=${num(y)}:w=iw:h=${num(height)}:color=black:t=fill`)
  }),
  // The blur depends on the width alone; the strength sets how much of the glow is mixed in.
  glow: (context, { stream, w }, amount) =>
    blendCopy(
      context,
      stream,
      [`gblur=sigma=${num(0.006 * w, 2)}`],
      `blend=all_mode=screen:all_opacity=${num(amount, 3)}`,
    ),
  duotone(context, { stream }, amount, { colors }) {
    const [dark, light] = colors ?? DEFAULT_DUOTONE
    const filters = duotoneFilters(context.luts, dark, light)
    // In this mode the opacity is that of the unchanged picture.
    return blendCopy(context, stream, filters, `blend=all_mode=normal:all_opacity=${num(1 - amount, 3)}`)
  },
  vignette: darkenBy('vignette'),
  scanlines: darkenBy('scanlines'),
  'light-leak'(context, layer, amount) {
    const { graph, sources } = context
    // The strength is in the drawn pattern, not in the blend. Screening never darkens, so black
    // parts of the pattern leave the picture unchanged.
    const pattern = graph.still(sources.pattern(lookKey('light-leak', amount)))
    const light = graph.chain(pattern, [
      `scale=${num(layer.w)}:${num(layer.h)}`,
      'format=gbrp',
      'setsar=1',
      repeated(context, layer.frames),
    ])
    const picture = graph.chain(layer.stream, [TO_RGB])
    return graph.chain([picture, light], ['blend=all_mode=screen:shortest=1', TO_YUV])
  },
}

/** Types that are no look effects change nothing. */
export function lookEffectFilter(context: ChunkContext, layer: Layer, effect: LookEffect): Layer {
  const { type } = effect
  if (!isLook(type)) return layer
  return { ...layer, stream: looks[type](context, layer, clamp(effect.amount, 0, 1), effect) }
}

/*
 * Builds FFmpeg filter chains that put weather or a spotlight over a layer. Both stages hand back
 * the layer with only its stream replaced. Each takes a still pattern, repeats it for the layer's
 * frames and moves a crop window over a picture of twice the layer's size, by a clock taken from
 * the effect's span and the layer's own time. The span's strength and the caller's `level`
 * expression are multiplied into the light or the darkness.
 */
import { ATMOS_LAYERS, atmosWindowExpr, type AtmosLayer } from '../../model/fx/atmosphere'
import type { AtmosKind } from '../../model/fx/catalog'
import { fxClockExpr } from '../../model/fx/levels'
import { TILE_HEIGHT, TILE_WIDTH } from '../../model/fx/patternArt'
import { fxStrength } from '../../model/fx/span'
import { ATMOS_POOLS, spotlightCentreExpr, spotlightPoolSize } from '../../model/fx/spotlight'
import { num } from '../../model/numbers'
import type { FxSpan } from '../../model/types'
import { layerTime, plain, repeated, type ChunkContext, type Layer } from './chunkContext'
import { TO_RGB, TO_YUV } from './colourSpace'
import { greyLevels, levelLessPicture } from './levels'
import { poolKey, tileKey } from './patterns'

/** Snow, rain, fog and lights: seamless grey pictures that drift over the layer and brighten it. */
export function weatherStage(
  context: ChunkContext,
  layer: Layer,
  span: FxSpan,
  type: Exclude<AtmosKind, 'spotlight'>,
  level: string,
): Layer {
  const { graph } = context
  const strength = num(fxStrength(span), 4)
  const clock = fxClockExpr(span, layerTime(context, layer))
  const tiles = ATMOS_LAYERS[type]
  const drifting = tiles.map(tile =>
    driftingTile(context, layer, tile, clock, `${num(tile.opacity, 3)}*${strength}*${level}`),
  )
  // Screening with black changes nothing, so the dark parts of a tile let those under it through.
  // There is no start value: a type needs at least one tile, and a single one passes unblended.
  const marks = drifting.reduce((under, over) => graph.chain([under, over], ['blend=all_mode=screen']))
  const tint = tiles[0]?.tint
  const light = graph.chain(marks, ['format=gbrp', tint && tinted(tint)])
  const picture = graph.chain(layer.stream, [TO_RGB])
  return { ...layer, stream: graph.chain([picture, light], ['blend=all_mode=screen', TO_YUV]) }
}

const tinted = ([r, g, b]: readonly [number, number, number]) =>
  `lutrgb=r='val*${num(r, 3)}':g='val*${num(g, 3)}':b='val*${num(b, 3)}'`

function driftingTile(
  context: ChunkContext,
  layer: Layer,
  tile: AtmosLayer,
  clock: string,
  gain: string,
): string {
  // The window's place comes in tile units, so a shift of TILE_WIDTH becomes w, the furthest a
  // crop of w can go in a picture of 2w. Frames are repeated after scaling, which is done once,
  // but before the crop, which needs a new time for each.
  const { graph, sources } = context
  const { w, h, frames } = layer
  const source = sources.pattern(tileKey(tile.field))
  const { x, y } = atmosWindowExpr(tile, clock)
  return graph.chain(graph.still(source), [
    'format=gray',
    `scale=${num(2 * w)}:${num(2 * h)}`,
    'setsar=1',
    repeated(context, frames),
    `crop=${num(w)}:${num(h)}:'(${x})*${num(w / TILE_WIDTH, 6)}':'(${y})*${num(h / TILE_HEIGHT, 6)}'`,
    greyLevels(gain),
  ])
}

/** Darkens all but a wandering pool of light: black lies over the layer, with a soft hole in it. */
export function spotlightStage(context: ChunkContext, layer: Layer, span: FxSpan, level: string): Layer {
  const { graph, sources } = context
  const { w, h, frames } = layer
  const strength = fxStrength(span)
  const source = sources.pattern(poolKey(spotlightPoolSize(context.width, context.height, strength)))
  // Rounded to an even number, so that half of it is whole: 135 becomes 136, and the padding
  // starts at w - 68.
  const size = 2 * Math.round(spotlightPoolSize(w, h, strength) / 2)
  // Where the pool's top left corner is to appear. With w = 640 and size = 200 the pool starts at
  // 540 in the padded picture; for a corner at 100 the window starts at 440.
  const corner = spotlightCentreExpr(fxClockExpr(span, layerTime(context, layer)), w, h, size)
  const darkness = (1 - ATMOS_POOLS.spotlight.floor) * strength

  // The pool lies still in the middle of a picture of twice the size, and the window moves over that.
  const mask = graph.chain(graph.still(source), [
    `scale=${num(size)}:${num(size)}`,
    `pad=${num(2 * w)}:${num(2 * h)}:${num(w - size / 2)}:${num(h - size / 2)}:black@0`,
    'format=yuva420p',
    'alphaextract',
    'setsar=1',
    repeated(context, frames),
    `crop=${num(w)}:${num(h)}:'${num(w - size / 2)}-(${corner.x})':'${num(h - size / 2)}-(${corner.y})'`,
    levelLessPicture(`${num(darkness, 4)}*${level}`),
  ])
  const black = graph.chain([], [plain(context, 'black', w, h, frames), 'format=yuv420p'])
  const shade = graph.chain([black, mask], ['alphamerge'])
  return { ...layer, stream: graph.chain([layer.stream, shade], ['overlay=shortest=1']) }
}

import { num } from '../../model/numbers'
import { isCanvasFx } from '../../model/fx/catalog'
import type { EditorClip } from '../../model/types'
import type { OverlayPatch } from '../overlayPatch'
import { clipTime, layerTime, repeated, type ChunkContext, type Layer } from './chunkContext'
import { FROM_RGBA } from './colourSpace'
import { fxRampExprs } from './fxRampExprs'
import { fadeExpr, greyLevels, opacityExpr, product } from './levels'
import { anchorExpr, grownAndTurned, growthFilters, placed } from './placing'
import { shownFrames } from './shownFrames'
import { applyTextEffects } from './textEffects'

/** Draws a picture that the page has made over the video: text, a shape, or the effects of a framed layer. */
export function placeOverlayPicture(
  context: ChunkContext,
  under: string,
  patch: OverlayPatch,
  place: number,
  clip: EditorClip,
): string {
  const shown = shownFrames(context, patch)
  if (!shown || !shownFrames(context, clip)) return under
  const { graph, grid, sources, span, width, height } = context
  const kind = patch.role ? 'video' : clip.sourceType === 'shape' ? 'shape' : 'text'

  // Colour planes have half the size, so that a picture can lie only on even pixels: an odd one gets an empty edge.
  const isMoving = Boolean(clip.keyframes?.length)
  const edge = isMoving ? { x: 0, y: 0 } : { x: Math.abs(patch.x % 2), y: Math.abs(patch.y % 2) }
  const size = { w: evenUp(patch.w + edge.x), h: evenUp(patch.h + edge.y) }
  const { source, x, y } = sources.overlay(place)
  const stream = graph.chain(graph.still(source), [
    'format=rgba',
    `crop=${num(patch.w)}:${num(patch.h)}:${num(x)}:${num(y)}:exact=1`,
    `pad=${num(size.w)}:${num(size.h)}:${num(edge.x)}:${num(edge.y)}:black@0`,
    FROM_RGBA,
    'setsar=1',
    repeated(context, shown.frames),
  ])

  let layer: Layer = { clip, stream, ...shown, ...size }
  const time = layerTime(context, layer)
  const ramp = fxRampExprs(clip, kind, width, height, time)
  if (!patch.role && clip.fx?.some(span => isCanvasFx(span.type)))
    layer = applyTextEffects(context, layer, patch)
  const gain = product([opacityExpr(clip, time), fadeExpr(clip, time), ramp.alpha])
  if (gain) layer.stream = fadedPicture(context, layer.stream, gain)

  // The effects of a framed layer are drawn at the size that its entrance gives it.
  const growth = ramp.scale && !patch.role ? growthFilters(ramp.scale, ramp.relMax, layer) : null
  layer.stream = grownAndTurned(context, layer, growth)

  const chunkTime = clipTime(grid, clip, span.from)
  const moves = fxRampExprs(clip, kind, width, height, chunkTime)
  const centre = isMoving
    ? carriedCentre(context, patch, clip, chunkTime, size)
    : { x: num(patch.x - edge.x + size.w / 2), y: num(patch.y - edge.y + size.h / 2) }
  return placed(context, under, layer, { x: centre.x + moves.dx, y: centre.y + moves.dy })
}

const evenUp = (value: number) => 2 * Math.ceil(value / 2)

function fadedPicture({ graph }: ChunkContext, stream: string, gain: string): string {
  const [color, copy] = graph.split(stream)
  const alpha = graph.chain(copy, ['alphaextract', greyLevels(gain)])
  return graph.chain([color, alpha], ['alphamerge'])
}

/** A clip with keyframes carries its pictures along. */
function carriedCentre(
  context: ChunkContext,
  patch: OverlayPatch,
  clip: EditorClip,
  time: string,
  size: { w: number; h: number },
): { x: string; y: string } {
  const still = clip.text ?? clip.transform ?? { xPct: 50, yPct: 50 }
  const anchor = anchorExpr(clip, context, time, still)
  return {
    x: `${anchor.x}+${num(patch.dx + (size.w - patch.w) / 2, 1)}`,
    y: `${anchor.y}+${num(patch.dy + (size.h - patch.h) / 2, 1)}`,
  }
}

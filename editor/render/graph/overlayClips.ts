/*
 * Lays one overlay clip over the picture so far and returns the joined stream. The footage is made
 * in a box sized for the clip's largest scale, then framed, made transparent, grown and turned,
 * and finally placed, with "layer" carrying the current stream from step to step. Colours and
 * alpha travel separately until withAlpha merges them. Expressions for the layer's own picture use
 * layer time, while its place in the frame uses time counted from the start of the chunk.
 */
import { isImageMime } from '../../model/media'
import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import { defaultTransform } from '../../model/motion/transform'
import { even, num } from '../../model/numbers'
import type { EditorClip, Keyframe } from '../../model/types'
import { largestScale, SMALLEST_SCALE } from '../clipSize'
import { clipTime, layerTime, openMask, type ChunkContext, type Layer } from './chunkContext'
import { fillBox } from './footage'
import { framed, frameMask, hasStillFrame, innerBox } from './frameMask'
import { fxRampExprs, type FxRampExprs } from './fxRampExprs'
import { layerFootage } from './layerFootage'
import { greyLevels, product } from './levels'
import { anchorExpr, grownAndTurned, growthFilters, placed } from './placing'
import { shownFrames } from './shownFrames'

const transformOf = (clip: EditorClip) => clip.transform ?? defaultTransform(false)

/** The box of an overlay in pixels, before it grows or shrinks. */
function boxOf({ width, options }: ChunkContext, clip: EditorClip): { w: number; h: number } {
  // The box has the size of the largest scale, so the clip's own keyframes only ever shrink it. On
  // a frame 1920 wide, a largest scale of 0.5 gives 960, and a source of 1000 by 500 then gives a
  // height of 480.
  const w = even(width * largestScale(clip))
  const facts = options.sourceDims?.[clip.id]
  // A source of unknown size counts as 16:9. The lower limit keeps an extremely narrow source from
  // being more than about 20 times as high as wide.
  return { w, h: even(w / Math.max(0.05, facts ? facts.w / Math.max(1, facts.h) : 16 / 9)) }
}

/** Draws footage of an upper layer over the picture so far. */
export function placeOverlayClip(context: ChunkContext, under: string, clip: EditorClip): string {
  const shown = shownFrames(context, clip)
  if (!shown) return under
  const { grid, options, span, width, height } = context
  const box = boxOf(context, clip)
  // The border lies around the picture; one that changes lies on it.
  const isFramed = clip.frame || clip.keyframes?.some(({ frame }) => frame)
  const stillFrame = hasStillFrame(clip) ? clip.frame : undefined
  // Whatever moves or uncovers pictures does so within the frame.
  const inner = innerBox(stillFrame, box)
  // Takes the clip as an argument because a transition also shows the neighbour in this box, and
  // that one has its own source size.
  const fitOf = ({ id, mimeType }: EditorClip) =>
    fillBox(inner.w, inner.h, options.sourceDims?.[id], isImageMime(mimeType))
  const picture = layerFootage(context, clip, shown, inner, fitOf)
  // Centres the picture in the full box. In the alpha plane the added edge is black and so
  // transparent, until the frame is drawn there.
  const room = (inner.w < box.w || inner.h < box.h) && `pad=${num(box.w)}:${num(box.h)}:-1:-1`
  const stream = context.graph.chain(picture.stream, [room])
  const alpha = picture.alpha && context.graph.chain(picture.alpha, [room])

  let layer: Layer = { clip, stream, ...shown, ...box }
  const time = layerTime(context, layer)
  const ramp = fxRampExprs(clip, 'video', width, height, time)
  // A list, because framing empties it with splice and fills it anew; otherwise the footage's
  // alpha would be multiplied in twice.
  const alphas = alpha ? [alpha] : []
  if (isFramed) {
    // The border stays while the picture in it fades.
    if (alpha) layer.stream = withAlpha(context, layer, alphas.splice(0), null)
    layer = framed(context, layer)
    // The alpha is read back after framing, so that it includes what the frame did to it, and is
    // then multiplied with the frame's mask.
    if (alpha) alphas.push(context.graph.chain(taken(context, layer), ['alphaextract']))
    alphas.push(frameMask(context, layer))
  }
  // The entrance or exit acts here, on picture and border together. The clip's own opacity and
  // fades are already in the footage's alpha.
  layer.stream = withAlpha(context, layer, alphas, ramp.alpha)

  layer.stream = grownAndTurned(context, layer, growthOf(context, layer, ramp))

  const chunkTime = clipTime(grid, clip, span.from)
  const anchor = anchorExpr(clip, context, chunkTime, transformOf(clip))
  const { dx, dy } = fxRampExprs(clip, 'video', width, height, chunkTime)
  // The shift is appended as text, so it has to bring its own sign or be empty.
  return placed(context, under, layer, { x: anchor.x + dx, y: anchor.y + dy })
}

/** A copy of a layer's stream. */
function taken({ graph }: ChunkContext, layer: Layer): string {
  // A filter output can be used only once, so the layer goes on with one half of the split.
  const [stream, copy] = graph.split(layer.stream)
  layer.stream = stream
  return copy
}

/** Gives a picture its transparency: the planes multiplied, and a gain over time. */
function withAlpha(
  context: ChunkContext,
  layer: Layer,
  planes: readonly string[],
  gain: string | null,
): string {
  const { graph } = context
  // Even an opaque layer leaves with an alpha channel, so the steps that follow get the same kind
  // of stream.
  if (planes.length === 0 && !gain) return graph.chain(layer.stream, ['format=yuva420p'])
  const plane = planes.length
    ? planes.reduce((a, b) => graph.chain([a, b], ['blend=all_mode=multiply']))
    : openMask(context, layer.w, layer.h, layer.frames)
  const alpha = gain ? graph.chain(plane, [greyLevels(gain)]) : plane
  return graph.chain([layer.stream, alpha], ['alphamerge'])
}

function growthOf(context: ChunkContext, layer: Layer, ramp: FxRampExprs) {
  const { clip } = layer
  const largest = largestScale(clip)
  // Scales are relative to the box: a keyframe of 0.4 with a largest scale of 0.8 reads as 0.5.
  const read = ({ scale }: Keyframe) => Math.max(SMALLEST_SCALE, scale ?? transformOf(clip).scale) / largest
  const keyframes = clip.keyframes ?? []
  // When every keyframe reads 1 there is nothing to animate, and without an effect the growth step
  // falls away.
  const own = keyframes.some(keyframe => read(keyframe) !== 1)
    ? keyframeChannelExpr(keyframes, read, layerTime(context, layer), 'size')
    : null
  const scale = product([own, ramp.scale])
  return scale ? growthFilters(scale, ramp.relMax, layer) : null
}

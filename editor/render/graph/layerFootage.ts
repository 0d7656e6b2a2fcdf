/*
 * Builds the footage of one upper-layer clip as a colour stream and a separate alpha stream. The
 * shown frames are cut into up to three stretches, a crossing with the clip before, the clip alone
 * and a crossing with the clip after, which are made one by one and joined in that order. Crossed
 * stretches and the plain one both go through ownPicture, so a clip has its grade, effects and
 * fades before a transition mixes it. A null alpha means an opaque picture, and it stays null only
 * when every stretch is opaque.
 */
import { XFADE_NAMES } from '../../model/clipTransitions'
import { clamp } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import type { LayerCrossing } from '../plan/layers'
import { fromFrame, inARow, layerTime, openMask, type ChunkContext } from './chunkContext'
import { crossedPictures, type Picture } from './crossedPictures'
import { footage, hasAlpha } from './footage'
import { fxRampExprs } from './fxRampExprs'
import { gradedLayer } from './grades'
import { applyLayerEffects } from './layerEffects'
import { fadeExpr, greyLevels, opacityExpr, pictureLevels, product } from './levels'

interface Box {
  w: number
  h: number
}

interface Shown {
  first: number
  frames: number
}

type Fit = (clip: EditorClip) => readonly string[]

/**
 * The footage of an upper layer in its box. Around a cut with a transition the box of each clip shows both of them:
 * the first up to the cut, the second from there on. Grade, effects and fades are each clip's own.
 */
export function layerFootage(
  context: ChunkContext,
  clip: EditorClip,
  shown: Shown,
  box: Box,
  fit: Fit,
): Picture {
  const { grid, crossings } = context
  const end = shown.first + shown.frames
  // Clips are matched by identity, so a copy of the clip would find no crossing.
  const coming = crossings.find(({ to }) => to === clip)
  const going = crossings.find(({ from }) => from === clip)
  const frameWithin = (ms: number, from: number) => clamp(grid.frameAt(ms), from, end)
  // Clamping keeps the stretches in order: aloneTo can't come before aloneFrom, and where two
  // transitions meet the middle is just empty. With frames 100 to 160 shown and an incoming window
  // that ends at frame 112, the clip is alone from 112 on.
  const aloneFrom = coming ? frameWithin(coming.window.endMs, shown.first) : shown.first
  const aloneTo = going ? frameWithin(going.window.startMs, aloneFrom) : end

  const streams: string[] = []
  // Masks are made late, so an opaque stretch gets an open mask only when another stretch needs an
  // alpha stream beside it.
  const alphas: (() => string)[] = []
  let isOpaque = true
  const add = (first: number, to: number, make: (part: Shown) => Picture) => {
    if (to <= first) return
    const { stream, alpha } = make({ first, frames: to - first })
    streams.push(stream)
    alphas.push(() => alpha ?? openMask(context, box.w, box.h, to - first))
    isOpaque &&= alpha === null
  }
  if (coming) add(shown.first, aloneFrom, part => crossed(context, coming, part, box, fit))
  add(aloneFrom, aloneTo, part => ownPicture(context, clip, part, box, fit))
  if (going) add(aloneTo, end, part => crossed(context, going, part, box, fit))
  const alpha = isOpaque
    ? null
    : inARow(
        context,
        alphas.map(make => make()),
      )
  return { stream: inARow(context, streams), alpha }
}

function ownPicture(context: ChunkContext, clip: EditorClip, shown: Shown, box: Box, fit: Fit): Picture {
  const { graph, width, height } = context
  const { stream, alpha } = plainFootage(context, clip, shown, fit)
  const layer = gradedLayer(context, { clip, stream, ...shown, ...box })
  const time = layerTime(context, layer)
  const { flash } = fxRampExprs(clip, 'video', width, height, time)
  if (flash) layer.stream = graph.chain(layer.stream, [pictureLevels({ flash })])
  // The gain goes into the alpha and leaves the colours alone, so a fading layer lets through what
  // lies below it.
  const gain = product([opacityExpr(clip, time), fadeExpr(clip, time)])
  return {
    stream: applyLayerEffects(context, layer).stream,
    alpha: gain
      ? graph.chain(alpha ?? openMask(context, box.w, box.h, shown.frames), [greyLevels(gain)])
      : alpha,
  }
}

function plainFootage(context: ChunkContext, clip: EditorClip, shown: Shown, fit: Fit): Picture {
  const { graph } = context
  if (!hasAlpha(context, clip))
    return { stream: footage(context, { clip, ...shown }, fit(clip)), alpha: null }
  // Splitting after the fit gives colours and alpha the same scaling and cropping.
  const [color, copy] = graph.split(footage(context, { clip, ...shown }, fit(clip), 'yuva420p'))
  return { stream: graph.chain(color, ['format=yuv420p']), alpha: graph.chain(copy, ['alphaextract']) }
}

/** Some frames of a transition, which is always made from its beginning. */
function crossed(
  context: ChunkContext,
  { from, to, window }: LayerCrossing,
  shown: Shown,
  box: Box,
  fit: Fit,
): Picture {
  const { graph, grid } = context
  const first = grid.frameAt(window.startMs)
  const frames = grid.frameAt(window.endMs) - first
  const picture = (clip: EditorClip) => ownPicture(context, clip, { first, frames }, box, fit)
  const crossing = { from: picture(from), to: picture(to), frames, ...box }
  const { stream, alpha } = crossedPictures(context, XFADE_NAMES[window.type] ?? 'fade', crossing)
  // Cuts the wanted frames out of the whole transition: if it begins at frame 90 and 12 frames
  // from 100 on are shown, frames 10 to 22 of it stay. Colours and alpha need the same cut.
  const wanted = [fromFrame(context, shown.first - first, shown.first - first + shown.frames)]
  return { stream: graph.chain(stream, wanted), alpha: alpha && graph.chain(alpha, wanted) }
}

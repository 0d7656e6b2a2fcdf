import { XFADE_NAMES } from '../../model/clipTransitions'
import { clamp } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import type { LayerCrossing } from '../plan/layers'
import { fromFrame, inARow, layerTime, openMask, type ChunkContext } from './chunkContext'
import { footage, hasAlpha } from './footage'
import { fxRampExprs } from './fxRampExprs'
import { gradedLayer } from './grades'
import { applyLayerEffects } from './layerEffects'
import { fadeExpr, greyLevels, opacityExpr, pictureLevels, product } from './levels'
import { ALPHA_OF_MATTE, MATTE_OF_ALPHA, opaqueMatte } from './mattes'
import { CUT, transitionPicture } from './transitions'

interface Box {
  w: number
  h: number
}

interface Shown {
  first: number
  frames: number
}

/** A picture, and its alpha plane unless it is opaque. */
interface Picture {
  stream: string
  alpha: string | null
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
  const coming = crossings.find(({ to }) => to === clip)
  const going = crossings.find(({ from }) => from === clip)
  const frameWithin = (ms: number, from: number) => clamp(grid.frameAt(ms), from, end)
  const aloneFrom = coming ? frameWithin(coming.window.endMs, shown.first) : shown.first
  const aloneTo = going ? frameWithin(going.window.startMs, aloneFrom) : end

  const streams: string[] = []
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
  const [color, copy] = graph.split(footage(context, { clip, ...shown }, fit(clip), 'yuva420p'))
  return { stream: graph.chain(color, ['format=yuv420p']), alpha: graph.chain(copy, ['alphaextract']) }
}

/** Transitions in which both pictures are seen in one place. */
const MIXING = new Set(['fade', 'dissolve', 'zoomin'])

/** Some frames of a transition, which is always made from its beginning. */
function crossed(
  context: ChunkContext,
  { from, to, window }: LayerCrossing,
  shown: Shown,
  box: Box,
  fit: Fit,
): Picture {
  const { graph, grid } = context
  const name = XFADE_NAMES[window.type] ?? 'fade'
  const first = grid.frameAt(window.startMs)
  const frames = grid.frameAt(window.endMs) - first
  const sides = [from, to].map(clip => ownPicture(context, clip, { first, frames }, box, fit))
  const crossing = (transition: string, [a = '', b = '']: readonly string[]) =>
    graph.chain(transitionPicture(context, transition, { from: a, to: b, frames, ...box }), [
      fromFrame(shown.first - first, shown.first - first + shown.frames),
    ])

  // Through black, a layer shows what lies behind it.
  const vanishes = name === 'fadeblack'
  const streams = sides.map(side => side.stream)
  if (!vanishes && sides.every(({ alpha }) => !alpha)) return { stream: crossing(name, streams), alpha: null }
  const matteOf = (alpha: string | null) =>
    alpha ? graph.chain(alpha, [MATTE_OF_ALPHA]) : opaqueMatte(context, box, frames)
  if (!MIXING.has(name)) {
    const mattes = sides.map(({ alpha }) => matteOf(alpha))
    const alpha = graph.chain(crossing(name, mattes), [ALPHA_OF_MATTE])
    return { stream: crossing(vanishes ? CUT : name, streams), alpha }
  }

  // The less there is of a picture, the less its colours count.
  const weighed = sides.map(({ stream, alpha }) => {
    if (!alpha) return { stream, matte: matteOf(null) }
    const [weight, copy] = graph.split(alpha)
    const premultiplied = ['alphamerge', 'premultiply=inplace=1', 'format=yuv420p']
    return { stream: graph.chain([stream, weight], premultiplied), matte: matteOf(copy) }
  })
  const mattes = weighed.map(({ matte }) => matte)
  const [weight, alpha] = graph.split(graph.chain(crossing(name, mattes), [ALPHA_OF_MATTE]))
  const mixed = crossing(
    name,
    weighed.map(({ stream }) => stream),
  )
  const plain = ['alphamerge', 'unpremultiply=inplace=1', 'format=yuv420p']
  return { stream: graph.chain([mixed, weight], plain), alpha }
}

import { XFADE_NAMES } from '../../model/clipTransitions'
import type { EditorClip } from '../../model/types'
import type { LayerCrossing } from '../plan/layers'
import { fromFrame, inARow, openMask, type ChunkContext } from './chunkContext'
import { footage, hasAlpha } from './footage'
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
 * the first up to the cut, the second from there on.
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
  const frameWithin = (ms: number, from: number) => Math.min(end, Math.max(from, grid.frameAt(ms)))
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
  add(aloneFrom, aloneTo, part => plainFootage(context, clip, part, fit))
  if (going) add(aloneTo, end, part => crossed(context, going, part, box, fit))
  const alpha = isOpaque
    ? null
    : inARow(
        context,
        alphas.map(make => make()),
      )
  return { stream: inARow(context, streams), alpha }
}

function plainFootage(context: ChunkContext, clip: EditorClip, shown: Shown, fit: Fit): Picture {
  const { graph } = context
  if (!hasAlpha(clip)) return { stream: footage(context, { clip, ...shown }, fit(clip)), alpha: null }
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
  const name = XFADE_NAMES[window.type] ?? 'fade'
  const first = grid.frameAt(window.startMs)
  const frames = grid.frameAt(window.endMs) - first
  const sides = [from, to].map(clip => plainFootage(context, clip, { first, frames }, fit))
  const crossing = (transition: string, [a = '', b = '']: readonly string[]) =>
    graph.chain(transitionPicture(context, transition, { from: a, to: b, frames, ...box }), [
      fromFrame(shown.first - first, shown.first - first + shown.frames),
    ])

  // Through black, a layer shows what lies behind it.
  const vanishes = name === 'fadeblack'
  const stream = crossing(
    vanishes ? CUT : name,
    sides.map(side => side.stream),
  )
  if (!vanishes && sides.every(({ alpha }) => !alpha)) return { stream, alpha: null }
  const mattes = sides.map(({ alpha }) =>
    alpha ? graph.chain(alpha, [MATTE_OF_ALPHA]) : opaqueMatte(context, box, frames),
  )
  return { stream, alpha: graph.chain(crossing(name, mattes), [ALPHA_OF_MATTE]) }
}

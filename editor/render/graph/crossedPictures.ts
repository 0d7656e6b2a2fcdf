import { openMask, plain, type ChunkContext } from './chunkContext'
import { MERGED_UNWEIGHED, TO_RGBA, TO_YUV, WEIGHED } from './colourSpace'
import { ALPHA_OF_MATTE, MATTE_OF_ALPHA, opaqueMatte } from './mattes'
import { greyLevels } from './levels'
import { CUT, isWashed, transitionPicture, washExpr } from './transitions'

/** A picture of an upper layer, and its alpha plane unless it is opaque. */
export interface Picture {
  stream: string
  alpha: string | null
}

interface Crossing {
  from: Picture
  to: Picture
  frames: number
  w: number
  h: number
}

/** Transitions in which both pictures are seen in one place. */
const MIXING = new Set(['fade', 'dissolve', 'zoomin'])

/** Those that uncover one picture over the other, which stays where it is: which of the two is the upper one. */
const UPPER: Readonly<Record<string, 'from' | 'to'>> = {
  wipeleft: 'to',
  wiperight: 'to',
  wipeup: 'to',
  wipedown: 'to',
  circleopen: 'to',
  radial: 'to',
  circleclose: 'from',
}

/** One picture going over into another, by FFmpeg's name of the transition. What is transparent in them stays so. */
export function crossedPictures(context: ChunkContext, name: string, crossing: Crossing): Picture {
  const { graph } = context
  const { from, to, frames, ...box } = crossing
  const cross = (transition: string, [a, b]: readonly [string, string]) =>
    transitionPicture(context, transition, { from: a, to: b, frames, ...box })

  // Through black, a layer shows what lies behind it.
  const vanishes = name === 'fadeblack'
  if (!vanishes && !from.alpha && !to.alpha) {
    return { stream: cross(name, [from.stream, to.stream]), alpha: null }
  }
  if (isWashed(name)) return washed(context, name, crossing)
  const upper = UPPER[name]
  if (upper && crossing[upper].alpha) return uncoveredOver(context, name, crossing, upper)

  const matteOf = ({ alpha }: Picture) =>
    alpha ? graph.chain(alpha, [MATTE_OF_ALPHA]) : opaqueMatte(context, box, frames)
  if (!MIXING.has(name)) {
    const alpha = graph.chain(cross(name, [matteOf(from), matteOf(to)]), [ALPHA_OF_MATTE])
    return { stream: cross(vanishes ? CUT : name, [from.stream, to.stream]), alpha }
  }

  // The less there is of a picture, the less its colours count.
  const reweighed = (stream: string, alpha: string, weighing: string) =>
    graph.chain([stream, alpha], ['alphamerge', TO_RGBA, weighing, 'format=gbrp', TO_YUV])
  const weighed = ({ stream, alpha }: Picture) => {
    if (!alpha) return { stream, matte: matteOf({ stream, alpha }) }
    const [weight, copy] = graph.split(alpha)
    return { stream: reweighed(stream, weight, WEIGHED), matte: matteOf({ stream, alpha: copy }) }
  }
  const [a, b] = [weighed(from), weighed(to)]
  const [weight, alpha] = graph.split(graph.chain(cross(name, [a.matte, b.matte]), [ALPHA_OF_MATTE]))
  return { stream: reweighed(cross(name, [a.stream, b.stream]), weight, MERGED_UNWEIGHED), alpha }
}

/** The other picture is seen through an upper one that is not opaque. */
function uncoveredOver(
  context: ChunkContext,
  name: string,
  { from, to, frames, ...box }: Crossing,
  upper: 'from' | 'to',
): Picture {
  const { graph } = context
  const [over, under] = upper === 'to' ? [to, from] : [from, to]
  const black = graph.chain([], [plain(context, 'black', box.w, box.h, frames), 'format=yuv420p', 'setsar=1'])
  const white = opaqueMatte(context, box, frames)
  const sides = upper === 'to' ? { from: black, to: white } : { from: white, to: black }
  const uncovered = graph.chain(transitionPicture(context, name, { ...sides, frames, ...box }), [
    ALPHA_OF_MATTE,
  ])

  const own = over.alpha ?? openMask(context, box.w, box.h, frames)
  const alpha = graph.chain([own, uncovered], ['blend=all_mode=multiply'])
  return laidOver(context, under, { stream: over.stream, alpha }, { frames, ...box })
}

/** White comes and goes over both pictures, however faint they are. */
function washed(context: ChunkContext, name: string, { from, to, frames, ...box }: Crossing): Picture {
  const { graph } = context
  const swapped = crossedPictures(context, CUT, { from, to, frames, ...box })
  const alpha = graph.chain(openMask(context, box.w, box.h, frames), [
    greyLevels(washExpr(context, name, frames)),
  ])
  return laidOver(context, swapped, { stream: opaqueMatte(context, box, frames), alpha }, { frames, ...box })
}

function laidOver(
  context: ChunkContext,
  under: Picture,
  over: Picture,
  { frames, w, h }: Omit<Crossing, 'from' | 'to'>,
): Picture {
  const { graph } = context
  const sides = [under, over].map(({ stream, alpha }) =>
    graph.chain([stream, alpha ?? openMask(context, w, h, frames)], ['alphamerge']),
  )
  const [color, alpha] = graph.split(graph.chain(sides, ['overlay=shortest=1']))
  return { stream: graph.chain(color, ['format=yuv420p']), alpha: graph.chain(alpha, ['alphaextract']) }
}

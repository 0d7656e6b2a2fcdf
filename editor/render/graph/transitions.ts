import { num } from '../../model/numbers'
import { xfadeFilter } from '../../model/clipTransitions'
import { fromFrame, inARow, plain, repeated, type ChunkContext } from './chunkContext'
import { TO_RGB, TO_YUV } from './colourSpace'
import { pictureLevels } from './levels'

/** What two clips show while one goes over into the other: the same frames of both. */
interface Sides {
  from: string
  to: string
  frames: number
  /** The size of both. */
  w: number
  h: number
}

type Transition = (context: ChunkContext, sides: Sides) => string

/** No transition at all: the pictures change in the middle. */
export const CUT = 'cut'

/** How far a transition has come, 0..1, at the time "t". */
const progressExpr = ({ grid }: ChunkContext, frames: number) => `(t*${num(grid.fps)}/${num(frames)})`

/** FFmpeg's own transition. Version 5 doesn't blend the last frame of its sides, so both get a spare one. */
const ready =
  (name: string): Transition =>
  (context, { from, to, frames }) => {
    const { graph, grid } = context
    const sides = [from, to].map(side => graph.chain(side, ['tpad=stop=1:stop_mode=clone']))
    const xfade = `xfade=${xfadeFilter(name)}:duration=${num(frames / grid.fps, 6)}:offset=0`
    return graph.chain(sides, [xfade, fromFrame(context, 0, frames)])
  }

/** Changes from one to the other in the middle, while something else covers the cut. */
const swapped =
  (cover: (progress: string) => string): Transition =>
  (context, sides) =>
    context.graph.chain(cutInTheMiddle(context, sides), [cover(progressExpr(context, sides.frames))])

function cutInTheMiddle(context: ChunkContext, { from, to, frames }: Sides): string {
  const { graph } = context
  const middle = Math.ceil(frames / 2)
  const halves = [
    graph.chain(from, [fromFrame(context, 0, middle)]),
    graph.chain(to, [fromFrame(context, middle, frames)]),
  ]
  return inARow(context, halves)
}

const peak = (progress: string) => `(1-abs(2*${progress}-1))`

/** Transitions through white: how much of it there is, by how far they have come. */
const washes: Readonly<Record<string, (progress: string) => string>> = {
  fadewhite: peak,
  custom: p => `pow(${peak(p)},0.45)`,
}

export const isWashed = (name: string) => Object.hasOwn(washes, name)

export const washExpr = (context: ChunkContext, name: string, frames: number) =>
  washes[name]?.(progressExpr(context, frames)) ?? '0'

/**
 * Uncovers the other picture along a grey map: first where the map is dark. `map` is an expression of 0..1 for each
 * pixel, worked out once.
 */
const uncovered =
  (map: string, isClosing = false): Transition =>
  (context, { from, to, frames, w, h }) => {
    const { graph } = context
    const reached = progressExpr(context, frames)
    const edge = isClosing ? `1-${reached}` : reached
    const mask = graph.chain(
      [],
      [
        plain(context, 'black', w, h, 1),
        'format=gray',
        `geq=lum='255*(${map})'`,
        repeated(context, frames),
        // The reached grey is moved to the middle; then a high contrast makes an edge of it.
        `eq=brightness='0.5-(${edge})':gamma=1.0001:eval=frame`,
        `eq=contrast=${isClosing ? '' : '-'}100:gamma=1.0001`,
      ],
    )
    return graph.chain([from, graph.chain([to, mask], ['alphamerge'])], ['overlay=shortest=1'])
  }

/** The largest blocks, as a part of the picture's height. */
const LARGEST_BLOCK = 0.06

/** Blocks that show the colour of their middle: every pixel is fetched from there, along two small maps. */
const pixelized: Transition = (context, sides) => {
  const { graph, height } = context
  const { frames, w, h } = sides
  const p = progressExpr(context, frames).replace('(t*', '(T*')
  const half = `floor(round(${num(LARGEST_BLOCK * height, 3)}*${peak(p)})/2)`
  const block = `(2*${half}+1)`
  const toMiddle = (axis: 'X' | 'Y', size: { w: number; h: number }) => {
    const shift = `128+floor(${axis}/${block})*${block}+${half}-${axis}`
    return graph.chain(
      [],
      [
        plain(context, 'black', size.w, size.h, frames),
        'format=gbrp',
        `geq=r='${shift}':g='${shift}':b='${shift}'`,
        `scale=${num(w)}:${num(h)}:flags=neighbor`,
        'format=gbrp',
      ],
    )
  }
  const picture = graph.chain(cutInTheMiddle(context, sides), [TO_RGB])
  const maps = [toMiddle('X', { w, h: 2 }), toMiddle('Y', { w: 2, h })]
  return graph.chain([picture, ...maps], ['displace=edge=smear', TO_YUV])
}

/** 1 in the corners. */
const distance = 'hypot(X-W/2,Y-H/2)/hypot(W/2,H/2)'
/** Clockwise from the top. */
const angle = 'mod(atan2(X-W/2,H/2-Y)/(2*PI)+1,1)'

/** Those that look on the stage as FFmpeg draws them are left to it. */
const transitions: Readonly<Record<string, Transition>> = {
  dissolve: ready('fade'),
  fadeblack: swapped(p => pictureLevels({ gain: `abs(2*${p}-1)` })),
  fadewhite: swapped(p => pictureLevels({ flash: washes.fadewhite?.(p) })),
  custom: swapped(p => pictureLevels({ flash: washes.custom?.(p) })),
  circleopen: uncovered(distance),
  circleclose: uncovered(distance, true),
  radial: uncovered(angle),
  pixelize: pixelized,
  [CUT]: cutInTheMiddle,
}

/** The frames of a transition, by FFmpeg's name for it. */
export function transitionPicture(context: ChunkContext, name: string, sides: Sides): string {
  const transition = Object.hasOwn(transitions, name) ? transitions[name] : undefined
  return (transition ?? ready(name))(context, sides)
}

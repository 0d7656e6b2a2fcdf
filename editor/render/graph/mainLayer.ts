import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import { isAudioMime } from '../../model/media'
import { num, secondsText } from '../../model/numbers'
import type { EditorClip, Keyframe } from '../../model/types'
import { fxSpansOfMode } from '../../model/fx/catalog'
import { clipTime, plain, type ChunkContext } from './chunkContext'
import type { Filters } from './filterGraph'
import { footage, hasAlpha, type FootagePiece } from './footage'
import { frameFit, type FrameFit } from './frameFit'
import { fxRampExprs } from './fxRampExprs'
import { fadeExpr, opacityExpr, pictureLevels, product } from './levels'
import { gradedLayer } from './grades'
import { applyLayerEffects } from './layerEffects'
import { MATTE_OF_ALPHA, opaqueMatte } from './mattes'

/** A part of the main layer as it lies in the frame, on black. */
export function mainPicture(context: ChunkContext, piece: FootagePiece): string {
  const { graph, width: w, height: h } = context
  const { clip, frames } = piece
  if (isAudioMime(clip.mimeType)) return blackPicture(context, frames)

  const fit = frameFit(context, clip, isMoved(clip))
  const shown = hasAlpha(context, clip) ? overBlack(context, piece, fit) : opaque(context, piece, fit)
  const stream = graph.chain(shown, movesAndLevels(context, piece))
  return applyLayerEffects(context, { ...piece, stream, w, h }).stream
}

/** The matte of the same part. */
export function mainMatte(context: ChunkContext, piece: FootagePiece): string {
  const { graph, width, height, options } = context
  const { clip, frames } = piece
  if (isAudioMime(clip.mimeType)) return blackPicture(context, frames)

  const { picture, bars } = frameFit(context, clip, isMoved(clip))
  const fit = [...picture, ...bars]
  const matte = hasAlpha(context, clip)
    ? graph.chain(footage(context, piece, fit, 'yuva420p'), ['alphaextract', MATTE_OF_ALPHA])
    : opaqueMatte(context, options.sourceDims?.[clip.id] ?? { w: width, h: height }, frames, fit)
  return graph.chain(matte, movesAndLevels(context, piece))
}

const isMoved = (clip: EditorClip) =>
  isAnimatedZoom(clip) || fxSpansOfMode(clip, 'ramp').some(({ type }) => type === 'zoom' || type === 'pop')

/** Everything that changes over time: a zoom, fades, opacity, entrances and exits. */
function movesAndLevels(context: ChunkContext, piece: FootagePiece): Filters {
  const { grid, width, height } = context
  const { clip, first } = piece
  const time = clipTime(grid, clip, first)
  const { alpha, flash } = fxRampExprs(clip, 'main', width, height, time)
  const gain = product([opacityExpr(clip, time), fadeExpr(clip, time), alpha])
  return [
    isMoved(clip) && keyframedKenBurnsFilter(context, piece),
    (gain ?? flash) && pictureLevels({ gain: gain ?? '1', flash }),
  ]
}

export function blackPicture(context: ChunkContext, frames: number): string {
  const { graph, width, height } = context
  return graph.chain([], [plain(context, 'black', width, height, frames), 'format=yuv420p', 'setsar=1'])
}

function opaque(context: ChunkContext, piece: FootagePiece, { picture, bars }: FrameFit): string {
  const { width: w, height: h } = context
  const stream = footage(context, piece, picture)
  return context.graph.chain(gradedLayer(context, { ...piece, stream, w, h }).stream, bars)
}

/** Grades a picture with transparent parts, which show the black behind it. */
function overBlack(context: ChunkContext, piece: FootagePiece, { picture, bars }: FrameFit): string {
  const { graph, width: w, height: h } = context
  const [color, copy] = graph.split(footage(context, piece, picture, 'yuva420p'))
  const { stream } = gradedLayer(context, { ...piece, stream: graph.chain(color, ['format=yuv420p']), w, h })
  const alpha = graph.chain(copy, ['alphaextract'])
  const graded = graph.chain([stream, alpha], ['alphamerge', ...bars])
  return graph.chain([blackPicture(context, piece.frames), graded], ['overlay'])
}

/** Zoom and place of the main picture, which never gets smaller than the frame. */
function isAnimatedZoom({ keyframes = [] }: EditorClip): boolean {
  const place = ({ xPct = 50, yPct = 50, scale = 1 }: Keyframe) => `${xPct} ${yPct} ${scale}`
  const [first] = keyframes
  return first !== undefined && keyframes.some(keyframe => place(keyframe) !== place(first))
}

/** A zoom that moves, in fractions of pixels, so that slow ones don't tremble. */
export function keyframedKenBurnsFilter(
  { grid, width, height }: ChunkContext,
  { clip, first }: FootagePiece,
): string {
  // This filter knows no time, only the number of its frame, counted from 1.
  const clipS = secondsText(grid.msAt(first) - clip.startMs)
  const time = `((on-1)/${num(grid.fps)}+${clipS})`
  const { keyframes = [], transform } = clip
  const channel = (read: (keyframe: Keyframe) => number, still: number, name: string) =>
    keyframes.length > 0 ? keyframeChannelExpr(keyframes, read, time, name) : num(still, 5)

  const own = channel(({ scale = 1 }) => Math.max(1, scale), Math.max(1, transform?.scale ?? 1), 'zoom')
  const ramp = fxRampExprs(clip, 'main', width, height, time).scale
  const zoom = ramp ? `max(1,(${own})*${ramp})` : `(${own})`
  const x = channel(({ xPct = 50 }) => xPct, transform?.xPct ?? 50, 'position')
  const y = channel(({ yPct = 50 }) => yPct, transform?.yPct ?? 50, 'position')
  const edge = (size: number, pct: string) =>
    `clip(${num(size)}/2-(${pct})*${num(size / 100, 4)}/${zoom},0,${num(size)}-${num(size)}/${zoom})`
  const [left, top] = [edge(width, x), edge(height, y)]
  const [right, bottom] = [`${left}+${num(width)}/${zoom}`, `${top}+${num(height)}/${zoom}`]
  const corners = [
    [left, top],
    [right, top],
    [left, bottom],
    [right, bottom],
  ]
  const places = corners.map(([cx, cy], i) => `x${i}='${cx}':y${i}='${cy}'`)
  return `perspective=${places.join(':')}:interpolation=linear:eval=frame`
}

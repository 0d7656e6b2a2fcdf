import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import { isAudioMime, isImageMime } from '../../model/media'
import { clamp, even, num, secondsText } from '../../model/numbers'
import type { EditorClip, Keyframe } from '../../model/types'
import { fxSpansOfMode } from '../../model/fx/catalog'
import { clipTime, plain, type ChunkContext } from './chunkContext'
import type { Filters } from './filterGraph'
import { fitInside, footage, hasAlpha, type FootagePiece } from './footage'
import { fxRampExprs } from './fxRampExprs'
import { fadeExpr, opacityExpr, pictureLevels, product } from './levels'
import { gradedLayer } from './grades'
import { applyLayerEffects } from './layerEffects'
import { MATTE_OF_ALPHA, opaqueMatte } from './mattes'

/** A part of the main layer as it lies in the frame, on black. */
export function mainPicture(context: ChunkContext, piece: FootagePiece): string {
  const { graph, width, height } = context
  const { clip, first, frames } = piece
  if (isAudioMime(clip.mimeType)) return blackPicture(context, frames)

  const shown = hasAlpha(context, clip)
    ? overBlack(context, piece)
    : footage(context, piece, fitOf(context, clip))
  const graded = gradedLayer(context, { clip, stream: shown, first, frames, w: width, h: height })
  const stream = graph.chain(graded.stream, movesAndLevels(context, piece))
  return applyLayerEffects(context, { ...graded, stream }).stream
}

/** The matte of the same part. */
export function mainMatte(context: ChunkContext, piece: FootagePiece): string {
  const { graph, width, height, options } = context
  const { clip, frames } = piece
  if (isAudioMime(clip.mimeType)) return blackPicture(context, frames)

  const fit = fitOf(context, clip)
  const matte = hasAlpha(context, clip)
    ? graph.chain(footage(context, piece, fit, 'yuva420p'), ['alphaextract', MATTE_OF_ALPHA])
    : opaqueMatte(context, options.sourceDims?.[clip.id] ?? { w: width, h: height }, frames, fit)
  return graph.chain(matte, movesAndLevels(context, piece))
}

function fitOf({ width, height, options }: ChunkContext, clip: EditorClip): string[] {
  const facts = options.sourceDims?.[clip.id]
  const fit = (w: number, h: number) => fitInside(w, h, facts, isImageMime(clip.mimeType))
  return isMoved(clip) ? fit(width, height) : staticKenBurnsFilter(clip, width, height, fit)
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

function overBlack(context: ChunkContext, piece: FootagePiece): string {
  const picture = footage(context, piece, fitOf(context, piece.clip), 'yuva420p')
  return context.graph.chain([blackPicture(context, piece.frames), picture], ['overlay'])
}

/** Zoom and place of the main picture, which never gets smaller than the frame. */
function isAnimatedZoom({ keyframes = [] }: EditorClip): boolean {
  const place = ({ xPct = 50, yPct = 50, scale = 1 }: Keyframe) => `${xPct} ${yPct} ${scale}`
  const [first] = keyframes
  return first !== undefined && keyframes.some(keyframe => place(keyframe) !== place(first))
}

/** Fits the picture for a zoom that stands still: at its full size at once, so that it stays sharp. */
export function staticKenBurnsFilter(
  clip: EditorClip,
  width: number,
  height: number,
  fit: (w: number, h: number) => string[],
): string[] {
  const { xPct = 50, yPct = 50, scale = 1 } = clip.keyframes?.[0] ?? clip.transform ?? {}
  if (scale <= 1.001) return fit(width, height)
  const [w, h] = [even(width * scale), even(height * scale)]
  const x = Math.round(clamp(w / 2 - (xPct / 100) * width, 0, w - width))
  const y = Math.round(clamp(h / 2 - (yPct / 100) * height, 0, h - height))
  return [...fit(w, h), `crop=${num(width)}:${num(height)}:${num(x)}:${num(y)}`]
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

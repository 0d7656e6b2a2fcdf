/*
 * Builds what the main layer shows for a run of frames: a picture on black that fills the frame,
 * and a matte of the same frames that tells where it is opaque. Both use the same fit and the same
 * moves and levels, so a change made to one of them alone would pull them apart. Opaque footage of
 * known size is graded directly; other footage is graded apart from its alpha and then laid on
 * black. Layer effects come last and go into the picture, not the matte.
 */
import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import { isAudioMime } from '../../model/media'
import { num, secondsText } from '../../model/numbers'
import type { EditorClip, Keyframe } from '../../model/types'
import { rampSpans } from '../../model/fx/catalog'
import { clipTime, plain, type ChunkContext } from './chunkContext'
import type { Filters } from './filterGraph'
import { footage, hasAlpha, type FootagePiece } from './footage'
import { frameFit, mainPlace, type FrameFit, type MainPlace } from './frameFit'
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

  // Whether the clip moves has to be asked here just as in mainMatte, or the two could be fitted
  // differently.
  const fit = frameFit(context, clip, isMoved(clip))
  // As long as nobody knows its size, a picture brings its bars along. They are transparent, so no grade colours them.
  const isOpaque = context.options.sourceDims?.[clip.id] !== undefined && !hasAlpha(context, clip)
  const shown = isOpaque ? opaque(context, piece, fit) : overBlack(context, piece, fit)
  const stream = graph.chain(shown, movesAndLevels(context, piece))
  return applyLayerEffects(context, { ...piece, stream, w, h }).stream
}

/** The matte of the same part. */
export function mainMatte(context: ChunkContext, piece: FootagePiece): string {
  const { graph, options } = context
  const { clip, frames } = piece
  // Black in a matte means that nothing is covered, so a sound clip hides nothing behind it.
  if (isAudioMime(clip.mimeType)) return blackPicture(context, frames)

  const { picture, bars } = frameFit(context, clip, isMoved(clip))
  const fit = [...picture, ...bars]
  const size = options.sourceDims?.[clip.id]
  const matte =
    size && !hasAlpha(context, clip)
      ? opaqueMatte(context, size, frames, fit)
      : graph.chain(footage(context, piece, fit, 'yuva420p'), ['alphaextract', MATTE_OF_ALPHA])
  return graph.chain(matte, movesAndLevels(context, piece))
}

/**
 * A clip can zoom through its keyframes or through an effect, and either one needs the moving
 * filter.
 */
const isMoved = (clip: EditorClip) =>
  isAnimatedZoom(clip) || rampSpans(clip, 'main').some(({ type }) => type === 'zoom')

/** Everything that changes over time: a zoom, fades, opacity, entrances and exits. */
function movesAndLevels(context: ChunkContext, piece: FootagePiece): Filters {
  const { grid, width, height } = context
  const { clip, first } = piece
  const time = clipTime(grid, clip, first)
  const { alpha, flash } = fxRampExprs(clip, 'main', width, height, time)
  // These factors darken the picture towards black. On a matte the same darkening means less
  // cover, which is why one function serves both.
  const gain = product([opacityExpr(clip, time), fadeExpr(clip, time), alpha])
  // The zoom comes before the levels. A clip that neither zooms, fades nor flashes adds no filter
  // here.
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
  // The bars follow the grade, which therefore can't tint them.
  return context.graph.chain(gradedLayer(context, { ...piece, stream, w, h }).stream, bars)
}

/** Grades a picture with transparent parts, which show the black behind it. */
function overBlack(context: ChunkContext, piece: FootagePiece, { picture, bars }: FrameFit): string {
  const { graph, width: w, height: h } = context
  // The alpha is taken off before the grade and merged in again after it, so grading changes
  // colours but not cover.
  const [color, copy] = graph.split(footage(context, piece, picture, 'yuva420p'))
  const { stream } = gradedLayer(context, { ...piece, stream: graph.chain(color, ['format=yuv420p']), w, h })
  const alpha = graph.chain(copy, ['alphaextract'])
  const graded = graph.chain([stream, alpha], ['alphamerge', ...bars])
  return graph.chain([blackPicture(context, piece.frames), graded], ['overlay'])
}

/** Zoom and place of the main picture, which never gets smaller than the frame. */
function isAnimatedZoom(clip: EditorClip): boolean {
  const place = (keyframe: Keyframe) => Object.values(mainPlace(clip, keyframe)).join(' ')
  const [first, ...others] = clip.keyframes ?? []
  // Comparing with the first keyframe is enough, since a place that ever changes must differ from
  // it somewhere. Keyframes that change only other things, such as opacity, don't make a zoom, and
  // neither does a single keyframe.
  return first !== undefined && others.some(keyframe => place(keyframe) !== place(first))
}

/** A zoom that moves, in fractions of pixels, so that slow ones don't tremble. */
export function keyframedKenBurnsFilter(
  { grid, width, height }: ChunkContext,
  { clip, first }: FootagePiece,
): string {
  // This filter knows no time, only the number of its frame, counted from 1.
  const clipS = secondsText(grid.msAt(first) - clip.startMs)
  // The first frame has the number 1 and must give the piece's own start. For a piece that starts
  // 2 s into its clip at 25 frames per second, frame 51 reads 50/25+2, which is 4 s.
  const time = `((on-1)/${num(grid.fps)}+${clipS})`
  const { keyframes = [] } = clip
  // Without keyframes the value is a constant from the clip itself; this happens when only an
  // effect zooms.
  const channel = (read: (place: MainPlace) => number, name: string) =>
    keyframes.length > 0
      ? keyframeChannelExpr(keyframes, keyframe => read(mainPlace(clip, keyframe)), time, name)
      : num(read(mainPlace(clip)), 5)

  const own = channel(({ scale }) => Math.max(1, scale), 'zoom')
  const ramp = fxRampExprs(clip, 'main', width, height, time).scale
  // The limit is applied again after the effect: 1.2 times 0.5 would be 0.6 and show more than the
  // picture has, so it becomes 1.
  const zoom = ramp ? `max(1,(${own})*${ramp})` : `(${own})`
  const x = channel(({ xPct }) => xPct, 'position')
  const y = channel(({ yPct }) => yPct, 'position')
  // The near edge of the visible window, held inside the picture. At a width of 1920, zoom 2 and
  // 50 percent it is 960-480, so the window runs from 480 to 1440. At zoom 1 both limits are 0,
  // and the position has no effect.
  const edge = (size: number, pct: string) =>
    `clip(${num(size)}/2-(${pct})*${num(size / 100, 4)}/${zoom},0,${num(size)}-${num(size)}/${zoom})`
  const [left, top] = [edge(width, x), edge(height, y)]
  const [right, bottom] = [`${left}+${num(width)}/${zoom}`, `${top}+${num(height)}/${zoom}`]
  // The filter expects the corners in this order: top left, top right, bottom left, bottom right.
  // They are points of the source that get stretched to the corners of the frame.
  const corners = [
    [left, top],
    [right, top],
    [left, bottom],
    [right, bottom],
  ]
  const places = corners.map(([cx, cy], i) => `x${i}='${cx}':y${i}='${cy}'`)
  // Without eval=frame the corners would be worked out once, and the zoom would stand still.
  return `perspective=${places.join(':')}:interpolation=linear:eval=frame`
}

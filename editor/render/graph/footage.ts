import { isImageMime } from '../../model/media'
import { clamp, num } from '../../model/numbers'
import { keyframeExpr } from '../../model/motion/keyframeExpr'
import type { EditorClip } from '../../model/types'
import type { SourceFacts } from '../plan/planOptions'
import { sourceEndMs, sourceMsAt, speedSteps, type ClipStretch } from '../sourceTime'
import { EXACT } from './colourSpace'
import { ordinaryRange, profiledColours } from './colourTables'
import { inARow, repeated, type ChunkContext } from './chunkContext'

/** Enough to hold the frame before a cut, even of a slow screen recording. */
const LEAD_MS = 250

export interface FootagePiece {
  clip: EditorClip
  first: number
  frames: number
}

/** Whether a clip may have transparent parts. */
export const hasAlpha = (context: Pick<ChunkContext, 'options'>, clip: EditorClip): boolean =>
  isAlphaFilm(context, clip) || (isImageMime(clip.mimeType) && clip.mimeType !== 'image/jpeg')

const isAlphaFilm = ({ options }: Pick<ChunkContext, 'options'>, { id, alphaVideo }: EditorClip): boolean =>
  alphaVideo === true || options.sourceDims?.[id]?.alpha === true

/** Films that don't tell their matrix have that of the output. The range is always told, and often is not that of video. */
function matrixOptions(facts: SourceFacts | undefined, isImage: boolean): string {
  if (facts?.hdr) return `:in_color_matrix=bt2020:${EXACT}`
  const input = isImage ? '' : `:in_color_matrix=${facts?.matrix ?? 'bt709'}`
  return `${input}:out_color_matrix=bt709:out_range=tv:${EXACT}`
}

/** Gives a picture a size, in the colours of the output. */
export const scaledTo = (size: string, facts: SourceFacts | undefined, isImage: boolean): string =>
  `scale=${size}${matrixOptions(facts, isImage)}`

/** Fills a box with a picture and cuts off what reaches over. */
export function fillBox(w: number, h: number, facts: SourceFacts | undefined, isImage = false): string[] {
  const size = `w='max(${num(w)},2*ceil(${num(h)}*dar/2))':h='max(${num(h)},2*ceil(${num(w)}/dar/2))'`
  return [scaledTo(size, facts, isImage), `crop=${num(w)}:${num(h)}`]
}

/**
 * Exactly the wanted frames of a clip. Each shows the footage of the middle of its time, so that a time in whole
 * milliseconds never falls on the frame next to the one that was meant. Where the source has nothing to show, its
 * first or last frame stands still.
 */
export function footage(
  context: ChunkContext,
  piece: FootagePiece,
  fit: readonly string[],
  format = 'yuv420p',
): string {
  const { graph, sources } = context
  const { clip, frames } = piece
  const source = sources.footage(clip)
  const finish = ['setsar=1', `format=${format}`]
  const facts = context.options.sourceDims?.[clip.id]
  if (isImageMime(clip.mimeType) && !facts?.animated) {
    const colours = facts?.profile ? profiledColours(context.luts, facts.profile) : []
    return graph.chain(graph.still(source), [...fit, ...colours, ...finish, repeated(context, frames)])
  }
  const { fps } = context.grid
  const hdr = facts?.hdr
  const stretch = stretchOf(context, piece)
  // A moving picture can only be read from its start, and is never over.
  const isFilm = !facts?.animated
  const endMs = isFilm ? Math.min(sourceEndMs(clip), facts?.durationMs ?? Infinity) : Infinity
  const { fromMs, toMs, isOver } = isFilm
    ? sourceStretch(clip, stretch, endMs)
    : { fromMs: 0, toMs: stretch.toMs, isOver: false }
  const input = graph.video({
    source,
    seekS: fromMs / 1000,
    durS: Math.max(LEAD_MS, toMs - fromMs) / 1000,
    ...(isAlphaFilm(context, clip) && { decoder: 'libvpx-vp9' as const }),
    ...(!isFilm && { animated: true as const }),
  })
  const exact = [`tpad=stop=-1:stop_mode=clone`, `trim=end_frame=${num(frames)}`]
  const timed = [speedFilter(clip, stretch, fromMs), `fps=${num(fps)}:start_time=0`]
  const lastFrame = ['reverse', 'trim=end_frame=1']
  const shown = graph.chain(input, [
    ...(isOver ? lastFrame : timed),
    ...fit,
    ...(hdr ? ordinaryRange(context.luts, hdr) : []),
    ...finish,
    ...(isOver ? [repeated(context, frames)] : [...exact, clip.reversed && 'reverse']),
  ])
  if (toMs < endMs - 1000) return shown
  // A film can end before its sound does, and then there may be no frame that could stand still.
  const { w, h } = sizeOf(fit)
  const black = graph.chain([], [`color=black:s=${w}x${h}:r=${num(fps)}`, ...finish])
  return graph.chain(inARow(context, [shown, black]), [`trim=end_frame=${num(frames)}`])
}

function sizeOf(fit: readonly string[]) {
  const [, w = '', h = ''] = /^(?:pad|crop|scale)=(\d+):(\d+)/.exec(fit.at(-1) ?? '') ?? []
  return { w, h }
}

function stretchOf({ grid }: ChunkContext, { clip, first, frames }: FootagePiece): ClipStretch {
  return { fromMs: grid.msAt(first) - clip.startMs, toMs: grid.msAt(first + frames) - clip.startMs }
}

/** What has to be read of the source; `isOver` where all of the stretch lies behind its end. */
function sourceStretch(clip: EditorClip, stretch: ClipStretch, endMs: number) {
  const [a, b] = [sourceMsAt(clip, stretch.fromMs), sourceMsAt(clip, stretch.toMs)]
  const fromMs = clamp(Math.min(a, b) - LEAD_MS, 0, Math.max(0, endMs - 2 * LEAD_MS))
  return {
    fromMs: Math.round(fromMs),
    toMs: Math.ceil(clamp(Math.max(a, b), fromMs, endMs)),
    isOver: Math.min(a, b) >= endMs,
  }
}

/**
 * Gives frames the time at which they show, counted from the first wanted one; those before it get times below 0.
 * `readFromMs` is the time in the source at which the stream starts. Backwards clips come out forwards here.
 */
function speedFilter(clip: EditorClip, stretch: ClipStretch, readFromMs: number): string {
  const { speed = 1, speedCurve, reversed } = clip
  if (!speedCurve) {
    const shownFromMs = sourceMsAt(clip, reversed ? stretch.toMs : stretch.fromMs)
    const offset = `PTS-${num((shownFromMs - readFromMs) / 1000, 6)}/TB`.replace('--', '+')
    return speed === 1 ? `setpts='${offset}'` : `setpts='(${offset})/${num(speed, 6)}'`
  }
  const steps = speedSteps(clip, stretch).map(({ clipMs, sourceMs }) => ({
    atMs: sourceMs - readFromMs,
    easing: 'linear',
    value: (reversed ? stretch.toMs - clipMs : clipMs - stretch.fromMs) / 1000,
  }))
  return `setpts='${keyframeExpr(reversed ? steps.reverse() : steps, 'T')}/TB'`
}

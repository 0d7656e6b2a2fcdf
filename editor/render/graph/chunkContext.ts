import type { FrameGrid } from '../plan/frameGrid'
import type { FrameSpan } from '../plan/boundaries'
import type { LayerCrossing } from '../plan/layers'
import type { LutList, SourceList } from '../plan/planParts'
import type { RenderPlanOptions } from '../plan/planOptions'
import type { EditorClip } from '../../model/types'
import { num, secondsText } from '../../model/numbers'
import type { FilterGraph } from './filterGraph'

/** What stays the same while the plan of one composition is written. */
export interface PlanContext {
  width: number
  height: number
  grid: FrameGrid
  options: RenderPlanOptions
  sources: SourceList
  luts: LutList
  crossings: readonly LayerCrossing[]
}

/** What the graph of one chunk is written with. */
export interface ChunkContext extends PlanContext {
  graph: FilterGraph
  span: FrameSpan
}

/**
 * A picture stream on its way through a graph. Its frames are numbered from 0 in a time base of one frame, so
 * nothing is ever rounded; `first` is the frame of the timeline that comes first.
 */
export interface Layer {
  clip: EditorClip
  stream: string
  first: number
  frames: number
  w: number
  h: number
}

/** Clip time in seconds, as an expression for the filters of a stream that starts at a frame. */
export function clipTime(grid: FrameGrid, clip: EditorClip, first: number, time = 't'): string {
  const startMs = grid.msAt(first) - clip.startMs
  return Math.abs(startMs) < 0.05 ? time : `(${time}+${secondsText(startMs)})`
}

export const layerTime = ({ grid }: PlanContext, { clip, first }: Layer) => clipTime(grid, clip, first)

/**
 * Numbers the frames of a stream from 0. FFmpeg 7 forgets the frame rate wherever times are set, so it is named again;
 * as every frame has its number by then, that neither drops nor adds one.
 */
export function numbered({ grid }: Pick<PlanContext, 'grid'>): string {
  const fps = num(grid.fps)
  return `settb=1/${fps},setpts=N,fps=${fps}`
}

/** Makes one frame last for many. */
export function repeated(context: Pick<PlanContext, 'grid'>, frames: number): string {
  return `loop=loop=-1:size=1,${numbered(context)},trim=end_frame=${num(frames)}`
}

/** A plain colour. */
export function plain({ grid }: PlanContext, color: string, w: number, h: number, frames: number): string {
  return `color=${color}:s=${num(w)}x${num(h)}:r=${num(grid.fps)},trim=end_frame=${num(frames)}`
}

/** A mask that hides nothing. (A white source would come out grey at 235, the white of video.) */
export function openMask(context: ChunkContext, w: number, h: number, frames: number): string {
  const white = plain(context, 'white', w, h, 1)
  return context.graph.chain([], [white, 'format=rgb24', 'format=gray', repeated(context, frames)])
}

/** The frames of a layer from its nth on, as a stream that starts anew. */
export const fromFrame = (context: Pick<PlanContext, 'grid'>, first: number, end: number) =>
  `trim=start_frame=${num(first)}:end_frame=${num(end)},${numbered(context)}`

/**
 * Streams one after the other. Their frames are numbered anew: the filter would take a stream of one frame for one
 * without length, and let the next begin at the same time.
 */
export function inARow(context: ChunkContext, streams: readonly string[]): string {
  const [only = ''] = streams
  if (streams.length === 1) return only
  return context.graph.chain(streams, [`concat=n=${num(streams.length)}`, numbered(context)])
}

import { fxSpansOfMode } from '../../model/fx/catalog'
import { clamp } from '../../model/numbers'
import { clipEndMs } from '../../model/media'
import type { FrameGrid } from './frameGrid'
import { isFootage, type PlanLayers } from './layers'
import type { MainSegment } from './mainSegments'

/**
 * A render is many short steps, so that one that is cut short loses little, and several run side by side. Shorter ones
 * would take more time to start than they save.
 */
const SHORTEST_CHUNK_SECONDS = 10
const LONGEST_CHUNK_SECONDS = 120
const WANTED_CHUNKS = 60

/** Frames from the first up to the last, which is not part of it. */
export interface FrameSpan {
  from: number
  to: number
}

export type IsSafe = (frame: number) => boolean

/** Where the timeline may be cut: never within a transition, a fade, an entrance or a change of speed. */
export function safeFrames(layers: PlanLayers, segments: readonly MainSegment[], grid: FrameGrid): IsSafe {
  const spans: [fromMs: number, toMs: number][] = []
  const keepWhole = (fromMs: number, toMs: number) => spans.push([fromMs - grid.frameMs, toMs + grid.frameMs])

  for (const { clip, fromMs, toMs, transition } of segments) {
    if (clip?.reversed || clip?.speedCurve) spans.push([fromMs, toMs])
    if (transition) keepWhole(transition.startMs, transition.endMs)
  }
  for (const { window } of layers.crossings) keepWhole(window.startMs, window.endMs)
  const pictures = [...layers.main, ...layers.others.filter(isFootage), ...layers.texts]
  for (const clip of pictures) {
    const { startMs, fadeInMs = 0, fadeOutMs = 0 } = clip
    if (fadeInMs > 0) keepWhole(startMs, startMs + fadeInMs)
    if (fadeOutMs > 0) keepWhole(clipEndMs(clip) - fadeOutMs, clipEndMs(clip))
    for (const span of fxSpansOfMode(clip, 'ramp')) {
      keepWhole(startMs + span.startMs, startMs + span.startMs + span.durationMs)
    }
  }
  return frame => {
    const ms = grid.msAt(frame)
    return spans.every(([fromMs, toMs]) => ms <= fromMs + 0.5 || ms >= toMs - 0.5)
  }
}

/** The frames to render: at least those of the range, widened to where the timeline may be cut. */
export function renderedSpan(
  range: { fromMs: number; toMs: number } | null | undefined,
  frameCount: number,
  grid: FrameGrid,
  isSafe: IsSafe,
): FrameSpan {
  if (!range) return { from: 0, to: frameCount }
  let from = clamp(grid.frameAt(range.fromMs), 0, frameCount - 1)
  let to = clamp(grid.frameAt(range.toMs), from + 1, frameCount)
  while (from > 0 && !isSafe(from)) from--
  while (to < frameCount && !isSafe(to)) to++
  return { from, to }
}

/** The steps of a render, about equally long. */
export function chunkSpans({ from, to }: FrameSpan, fps: number, isSafe: IsSafe): FrameSpan[] {
  const frames = to - from
  const least = clamp(frames / WANTED_CHUNKS, SHORTEST_CHUNK_SECONDS * fps, LONGEST_CHUNK_SECONDS * fps)
  const count = Math.max(1, Math.floor(frames / least))
  const spans: FrameSpan[] = []
  let start = from
  for (let i = 1; i <= count; i++) {
    const end = chunkEnd(start, from + Math.round((frames * i) / count), to, isSafe)
    if (end <= start) continue
    spans.push({ from: start, to: end })
    start = end
  }
  return spans
}

function chunkEnd(start: number, wanted: number, last: number, isSafe: IsSafe): number {
  for (let frame = wanted; frame > start; frame--) if (frame === last || isSafe(frame)) return frame
  for (let frame = wanted; frame < last; frame++) if (isSafe(frame)) return frame
  return last
}

/** The safe frame nearest to the middle, before it if there is one; null when the span can't be halved. */
export function middleOf({ from, to }: FrameSpan, isSafe: IsSafe): number | null {
  const middle = Math.floor((from + to) / 2)
  for (let frame = middle; frame > from; frame--) if (isSafe(frame)) return frame
  for (let frame = middle + 1; frame < to; frame++) if (isSafe(frame)) return frame
  return null
}

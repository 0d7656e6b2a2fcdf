/*
 * Turns a span of timeline frames into one filter graph and the facts needed to run it. Segments
 * of the main layer are first cut to the span and joined, with transitions where they overlap; the
 * resulting stream is then threaded through one placing step after another, each taking the
 * picture so far and returning the next. All steps write into the same graph object, so its inputs
 * and text are read only after the last of them.
 */
import type { RenderChunk } from '../../../bridge/renderPlan'
import { clamp, num } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import type { FrameSpan } from '../plan/boundaries'
import type { PlanLayers } from '../plan/layers'
import type { MainSegment } from '../plan/mainSegments'
import { fromFrame, inARow, numbered, type ChunkContext, type PlanContext } from './chunkContext'
import { TO_RGB, TO_YUV } from './colourSpace'
import { FilterGraph } from './filterGraph'
import { joined, type Joiner, type JoinPart } from './joins'
import { blackPicture, mainMatte, mainPicture } from './mainLayer'
import { placeOverlayClip } from './overlayClips'
import { placeOverlayPicture } from './overlayPictures'
import { shownFrames } from './shownFrames'
import { transitionPicture } from './transitions'

/** The video graph of some frames of the timeline: the main layer, and above it everything else. */
export function buildChunkGraph(
  plan: PlanContext,
  span: FrameSpan,
  segments: readonly MainSegment[],
  layers: PlanLayers,
): RenderChunk {
  const graph = new FilterGraph()
  const context: ChunkContext = { ...plan, graph, span }
  const { grid } = plan
  const frames = span.to - span.from

  // Picture and matte go through the same parts and joiner, so their cuts and transitions fall on
  // the same frames.
  const main = (part: typeof mainPicture) =>
    joined(mainParts(context, segments, part), pictureJoiner(context))
  let picture = main(mainPicture)
  // Clips that show no frame in this chunk are left out here, which spares the second pass over
  // the main layer for its matte.
  const behind = layers.others.filter(clip => layers.behind.has(clip) && shownFrames(context, clip))
  if (behind.length > 0) {
    const under = behind.reduce(
      (below, clip) => placeLayer(context, below, clip),
      blackPicture(context, frames),
    )
    picture = laidOver(context, under, picture, main(mainMatte))
  }
  for (const clip of layers.others) if (!layers.behind.has(clip)) picture = placeLayer(context, picture, clip)
  picture = placeTexts(context, picture, layers.texts)
  // The last frame is repeated without end and then cut off at the exact count, so a stream that
  // came out short still fills the chunk. The trim has to follow the padding, which would
  // otherwise never stop.
  const exact = ['tpad=stop=-1:stop_mode=clone', `trim=end_frame=${num(frames)}`, numbered(context)]
  const out = graph.chain(picture, ['format=yuv420p', ...exact], '[vout]')

  return {
    offsetMs: Math.round(grid.msAt(span.from)),
    durationMs: Math.round(grid.msAt(frames)),
    frames,
    inputs: graph.inputs,
    filterComplex: graph.toString(),
    out,
  }
}

/** The segments that show within the chunk, each with its exact frames and those that it shares with the one before. */
function mainParts(
  context: ChunkContext,
  segments: readonly MainSegment[],
  pictureOf: typeof mainPicture,
): JoinPart[] {
  const { grid, span } = context
  const inChunk = (ms: number) => clamp(grid.frameAt(ms), span.from, span.to)
  return segments.flatMap(({ clip, fromMs, toMs, transition }, i): JoinPart[] => {
    const before = segments[i - 1]?.transition
    // A segment begins where the transition into it begins, and ends where the one out of it ends,
    // so neighbours share those frames. With a chunk of frames 100 to 200 and a transition from
    // 120 to 130, the later segment has `first` 120 and `overlap` 10.
    const first = inChunk(before?.startMs ?? fromMs)
    const length = inChunk(transition?.endMs ?? toMs) - first
    // Both ends of a segment outside the chunk are clamped to the same edge, which leaves it no
    // length.
    if (length <= 0) return []
    const stream = clip ? pictureOf(context, { clip, first, frames: length }) : blackPicture(context, length)
    return [{ stream, length, overlap: before ? inChunk(before.endMs) - first : 0, transition: before?.name }]
  })
}

function pictureJoiner(context: ChunkContext): Joiner {
  const { graph, width: w, height: h } = context
  const concat = (streams: readonly string[]) => inARow(context, streams)
  return {
    concat,
    // `at` is the frame of `left` where the overlap starts. With `at` 40, `overlap` 10 and
    // `length` 60, the result is 40 frames of the left, 10 mixed and 50 of the right: 100 in all.
    cross(left, right, at, { length, overlap, transition = 'fade' }) {
      const part = (stream: string, from: number, to: number) =>
        graph.chain(stream, [fromFrame(context, from, to)])
      const [before, leaving] = graph.split(left)
      const [coming, after] = graph.split(right)
      const sides = {
        from: part(leaving, at, at + overlap),
        to: part(coming, 0, overlap),
        frames: overlap,
        w,
        h,
      }
      const crossing = transitionPicture(context, transition, sides)
      // Parts without frames are left out, as when the transition starts at frame 0 or fills the
      // whole right stream.
      return concat([
        ...(at > 0 ? [part(before, 0, at)] : []),
        crossing,
        ...(length > overlap ? [part(after, overlap, length)] : []),
      ])
    },
  }
}

/** Lays a picture that was made on black over another: its matte tells how much of that is hidden. */
function laidOver({ graph }: ChunkContext, under: string, picture: string, matte: string): string {
  // The picture already lost brightness to the black beneath it, so it is added as it is and only
  // the lower one is dimmed. At half a matte, 200 arrives as 100, and 80 below gives 40: together
  // 140. This is reckoned in RGB, where black is zero in all planes.
  const hidden = graph.chain(
    [graph.chain(under, [TO_RGB]), graph.chain(matte, [TO_RGB, 'negate'])],
    ['blend=all_mode=multiply'],
  )
  return graph.chain([graph.chain(picture, [TO_RGB]), hidden], ['blend=all_mode=addition', TO_YUV])
}

/** Footage between the pictures that lie under and over it, or a shape. */
function placeLayer(context: ChunkContext, under: string, clip: EditorClip): string {
  // `place` counts through the whole list, including patches of other clips; filtering the list
  // first would shift it.
  const drawn = (role?: 'under' | 'over') => (picture: string) =>
    (context.options.textOverlays ?? []).reduce(
      (result, patch, place) =>
        patch.clipId === clip.id && patch.role === role
          ? placeOverlayPicture(context, result, patch, place, clip)
          : result,
      picture,
    )
  if (clip.sourceType === 'shape') return drawn()(under)
  return drawn('over')(placeOverlayClip(context, drawn('under')(under), clip))
}

/** Texts lie over everything, in the order in which they were drawn. */
function placeTexts(context: ChunkContext, under: string, texts: readonly EditorClip[]): string {
  const clips = new Map(texts.map(clip => [clip.id, clip]))
  // The list of patches sets the order, not `texts`. Patches with a role are passed over, since
  // they belong around footage.
  return (context.options.textOverlays ?? []).reduce((picture, patch, place) => {
    const clip = clips.get(patch.clipId)
    return clip && !patch.role ? placeOverlayPicture(context, picture, patch, place, clip) : picture
  }, under)
}

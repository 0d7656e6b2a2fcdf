import { clamp } from '../../model/numbers'
import { segmentByLook } from '../pictures/segmentByLook'
import { fromFrame, inARow, type ChunkContext, type Layer } from './chunkContext'

/** A long change comes in steps: each needs filters of its own. */
const MOST_LOOKS = 120

/** Some frames of a layer, and the clip time whose look they all have. */
interface LookSpan {
  from: number
  to: number
  clipMs: number
}

/** The stretches of a layer in which its look, told by a key, stays the same. */
export function looksOf({ grid }: ChunkContext, layer: Layer, keyAt: (clipMs: number) => string): LookSpan[] {
  const frameOf = (ms: number) => clamp(grid.frameAt(ms) - layer.first, 0, layer.frames)
  return segmentByLook(layer.clip, keyAt, MOST_LOOKS)
    .map(({ startMs, endMs, localMs }, i, all) => ({
      // A transition shows a clip before its start and after its end.
      from: i === 0 ? 0 : frameOf(startMs),
      to: i === all.length - 1 ? layer.frames : frameOf(endMs),
      clipMs: localMs,
    }))
    .filter(({ from, to }) => to > from)
}

/** Changes each of those stretches of a picture by itself. */
export function eachLook(
  context: ChunkContext,
  layer: Layer,
  looks: readonly LookSpan[],
  change: (part: Layer, clipMs: number) => string,
): Layer {
  const { graph } = context
  const [only] = looks
  if (only && looks.length === 1) return { ...layer, stream: change(layer, only.clipMs) }
  const copies = graph.copies(layer.stream, looks.length)
  const parts = looks.map(({ from, to, clipMs }, i) => {
    const stream = graph.chain(copies[i] ?? '', [fromFrame(context, from, to)])
    return change({ ...layer, stream, first: layer.first + from, frames: to - from }, clipMs)
  })
  return { ...layer, stream: inARow(context, parts) }
}

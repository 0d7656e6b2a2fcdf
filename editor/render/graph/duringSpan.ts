/*
 * Cuts a layer's stream into up to three stretches of frames, hands only the middle one to
 * `change`, and sets them in a row again under the layer's old `first` and `frames`.
 */
import { clamp } from '../../model/numbers'
import { fromFrame, inARow, type ChunkContext, type Layer } from './chunkContext'

/** Changes a layer only while an effect can be seen; the frames around it pass by. Times are clip times. */
export function duringSpan(
  context: ChunkContext,
  layer: Layer,
  { startMs, endMs }: { startMs: number; endMs: number },
  change: (part: Layer) => Layer,
): Layer {
  const { graph, grid } = context
  const frameOf = (clipMs: number) => ((clipMs + layer.clip.startMs) * grid.fps) / 1000 - layer.first
  const from = clamp(Math.floor(frameOf(startMs)), 0, layer.frames)
  // The end is exclusive and a frame generous: at 25 fps, with clip and layer starting at 0, 100
  // to 200 ms give frames 2 to 5.
  const to = clamp(Math.ceil(frameOf(endMs)) + 1, 0, layer.frames)
  if (to <= from) return layer
  if (from === 0 && to === layer.frames) return change(layer)

  let rest = layer.stream
  const take = (start: number, end: number) => {
    // The stretches must be taken in order, as each leaves its successor `rest`; the last reads
    // that itself, so no split output stays unread.
    if (end === layer.frames) return graph.chain(rest, [fromFrame(context, start, end)])
    const [part, others] = graph.split(rest)
    rest = others
    return graph.chain(part, [fromFrame(context, start, end)])
  }
  const before = from > 0 ? [take(0, from)] : []
  const part = take(from, to)
  const after = to < layer.frames ? [take(to, layer.frames)] : []
  const changed = change({ ...layer, stream: part, first: layer.first + from, frames: to - from })
  const parts = [...before, changed.stream, ...after]
  return { ...layer, stream: inARow(context, parts) }
}

import { clamp } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import type { FilterGraph } from '../graph/filterGraph'
import type { SourceList } from '../plan/planParts'
import { sourceEndMs, sourceMsAt } from '../sourceTime'
import { clipStretch, leadMs } from './clipStretch'
import type { SoundPiece, TimeSpan } from './soundLanes'

/** Reading on over a gap costs less than opening the file again. */
const MOST_SKIPPED_MS = 20_000
/** What is read ahead of its turn waits in memory. */
const MOST_SHARED_MS = 120_000

/** Where a piece's sound is found: a stream that starts at some time of the source. */
interface SoundInput {
  stream: string
  readFromMs: number
  /** The part of the source that the piece plays. */
  source: TimeSpan
}

/** What a piece plays of its source, as far as there is any. */
function playedPart(clip: EditorClip, { fromMs, toMs }: TimeSpan): TimeSpan {
  const [a, b] = [sourceMsAt(clip, fromMs), sourceMsAt(clip, toMs)]
  const endMs = sourceEndMs(clip)
  return { fromMs: clamp(Math.min(a, b), 0, endMs), toMs: clamp(Math.max(a, b), 0, endMs) }
}

/** Pieces that are read from one input. */
interface SharedInput {
  source: number
  span: TimeSpan
  pieces: [SoundPiece, TimeSpan][]
}

/**
 * The inputs of a sound graph. Clips that follow each other in one file, as in a recording without its pauses,
 * share an input, so that a long edit does not open the same file hundreds of times.
 */
export class SoundInputs {
  private readonly found = new Map<SoundPiece, SoundInput>()

  constructor(graph: FilterGraph, sources: SourceList, lanes: readonly (readonly SoundPiece[])[]) {
    for (const { source, span, pieces } of lanes.flatMap(lane => sharedInputs(sources, lane))) {
      const readFromMs = Math.floor(span.fromMs)
      const durS = Math.max(1, Math.ceil(span.toMs) - readFromMs) / 1000
      const stream = graph.audio({ source, seekS: readFromMs / 1000, durS })
      for (const [piece, played] of pieces) this.found.set(piece, { stream, readFromMs, source: played })
    }
  }

  of(piece: SoundPiece): SoundInput {
    const input = this.found.get(piece)
    if (!input) throw new Error(`No sound for clip ${piece.clip?.id}`)
    return input
  }
}

function sharedInputs(sources: SourceList, lane: readonly SoundPiece[]): SharedInput[] {
  const inputs: SharedInput[] = []
  for (const piece of lane) {
    if (!piece.clip) continue
    const source = sources.footage(piece.clip)
    const { fromMs, toMs } = clipStretch(piece.clip, piece)
    const played = playedPart(piece.clip, { fromMs: fromMs - leadMs(piece.clip), toMs })
    const last = inputs.at(-1)
    // A change of speed begins to read a little before its cut.
    const skippedMs = last?.source === source ? played.fromMs - last.span.toMs : Infinity
    const isNear = last !== undefined && played.fromMs >= last.span.fromMs && skippedMs < MOST_SKIPPED_MS
    if (isNear && played.toMs - last.span.fromMs < MOST_SHARED_MS) {
      last.span.toMs = Math.max(last.span.toMs, played.toMs)
      last.pieces.push([piece, played])
    } else {
      inputs.push({ source, span: { ...played }, pieces: [[piece, played]] })
    }
  }
  return inputs
}

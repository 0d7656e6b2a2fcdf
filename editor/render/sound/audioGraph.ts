import type { RenderAudioGraph } from '../../../bridge/renderPlan'
import { num } from '../../model/numbers'
import { FilterGraph } from '../graph/filterGraph'
import { joined } from '../graph/joins'
import type { PlanContext } from '../graph/chunkContext'
import type { FrameSpan } from '../plan/boundaries'
import type { PlanLayers } from '../plan/layers'
import type { MainSegment } from '../plan/mainSegments'
import { clipSound, samplesAt, silence, SOUND_FORMAT, soundJoiner } from './clipSound'
import { mainLane, otherLanes, type SoundPiece, type TimeSpan } from './soundLanes'
import { SoundInputs } from './soundInputs'

/** The sound of the whole render in one graph: stereo at 48 kHz, as long as the picture to the sample. */
export function buildAudioGraph(
  { grid, sources }: PlanContext,
  span: FrameSpan,
  segments: readonly MainSegment[],
  layers: PlanLayers,
): RenderAudioGraph {
  const graph = new FilterGraph()
  const range: TimeSpan = { fromMs: grid.msAt(span.from), toMs: grid.msAt(span.to) }
  const lanes = [mainLane(segments, range), ...otherLanes(layers, range)]
  const inputs = new SoundInputs(graph, sources, lanes)
  const [first = '', ...others] = lanes.map(lane => laneSound(graph, inputs, lane))

  const mix = [`amix=inputs=${num(others.length + 1)}:normalize=0:dropout_transition=0:duration=longest`]
  // Without "level" it would turn quiet sound up; without "latency" all sound would come late.
  mix.push('alimiter=limit=0.98:level=0:latency=1')
  const length = num(samplesAt(range.toMs) - samplesAt(range.fromMs))
  const out = graph.chain(
    [first, ...others],
    [
      ...(others.length > 0 ? mix : []),
      `apad=whole_len=${length}`,
      `atrim=end_sample=${length}`,
      SOUND_FORMAT,
      // Joined and crossed sounds can have times that jump, and players and encoders go by those.
      'asetpts=N/SR/TB',
    ],
    '[aout]',
  )
  return { inputs: graph.inputs, filterComplex: graph.toString(), out }
}

function laneSound(graph: FilterGraph, inputs: SoundInputs, lane: readonly SoundPiece[]): string {
  const parts = lane.map(piece => {
    const start = samplesAt(piece.fromMs)
    const length = samplesAt(piece.toMs) - start
    const stream = piece.clip ? clipSound(graph, inputs, piece, piece.clip) : silence(graph, length)
    return { stream, length, overlap: samplesAt(piece.fromMs + piece.overlapMs) - start }
  })
  return joined(parts, soundJoiner(graph))
}

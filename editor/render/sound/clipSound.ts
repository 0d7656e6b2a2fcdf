import { num, secondsText } from '../../model/numbers'
import { afadeCurveName } from '../../model/sound/fades'
import type { EditorClip } from '../../model/types'
import type { FilterGraph } from '../graph/filterGraph'
import { sourceMsAt } from '../sourceTime'
import { clipAudioFilters } from './clipAudioFilters'
import { renderedStretch } from './renderedStretch'
import type { SoundInputs } from './soundInputs'
import type { SoundPiece, TimeSpan } from './soundLanes'
import { tempoFilters } from './tempo'

export const SOUND_FORMAT = 'aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo'

/** Sound is cut at samples of the timeline, so that no rounding ever adds up. */
export const samplesAt = (ms: number) => Math.round(ms * 48)

export function silence(graph: FilterGraph, samples: number): string {
  return graph.chain(
    [],
    ['anullsrc=channel_layout=stereo:sample_rate=48000', `atrim=end_sample=${num(samples)}`, SOUND_FORMAT],
  )
}

const exactly = (seconds: number) => [`apad=whole_dur=${num(seconds, 6)}`, `atrim=end=${num(seconds, 6)}`]

/** The sound of a clip for a piece of the timeline, exactly as long as that. */
export function clipSound(
  graph: FilterGraph,
  inputs: SoundInputs,
  piece: SoundPiece,
  clip: EditorClip,
): string {
  const { stream, readFromMs, source } = inputs.of(piece)
  const stretch = renderedStretch(clip, piece)
  const readS = (source.fromMs - readFromMs) / 1000
  const playedS = (source.toMs - source.fromMs) / 1000
  const prefix = `c${graph.inputs.length}x${samplesAt(piece.fromMs)}`

  const length = samplesAt(piece.toMs) - samplesAt(piece.fromMs)
  const cut = samplesAt(piece.fromMs - clip.startMs - stretch.fromMs)
  const missingMs = missingBefore(clip, stretch, source)
  return graph.chain(stream, [
    `atrim=start=${num(readS, 6)}:end=${num(readS + playedS, 6)}`,
    `asetpts=PTS-${num(readS, 6)}/TB`,
    // Fills holes in a recording, and the start of a sound that begins after its picture.
    'aresample=48000:async=1:first_pts=0',
    SOUND_FORMAT,
    ...exactly(playedS),
    clip.reversed && 'areverse',
    ...tempoFilters(clip, stretch, prefix),
    missingMs > 0.5 && `adelay=${num(Math.round(missingMs * 48))}S:all=1`,
    ...clipAudioFilters(clip, stretch, prefix),
    ...fadeFilters(clip, stretch),
    `apad=whole_len=${num(cut + length)}`,
    `atrim=start_sample=${num(cut)}:end_sample=${num(cut + length)}`,
    'asetpts=PTS-STARTPTS',
  ])
}

/** A transition can ask for sound from before the source's beginning; there is silence then. */
function missingBefore(clip: EditorClip, { fromMs }: TimeSpan, source: TimeSpan): number {
  const wantedMs = sourceMsAt(clip, fromMs)
  const foundMs = clip.reversed ? source.toMs : source.fromMs
  const perMs = Math.abs(sourceMsAt(clip, fromMs + 1) - wantedMs)
  return Math.abs(foundMs - wantedMs) / Math.max(0.01, perMs)
}

function fadeFilters(clip: EditorClip, { fromMs }: TimeSpan): string[] {
  const { durationMs, fadeInMs = 0, fadeOutMs = 0, fadeInCurve, fadeOutCurve } = clip
  const fade = (type: 'in' | 'out', startMs: number, lengthMs: number, curve: string | undefined) => {
    const start = secondsText(Math.max(0, startMs - fromMs))
    return `afade=t=${type}:st=${start}:d=${secondsText(lengthMs)}:curve=${afadeCurveName(curve)}`
  }
  return [
    ...(fadeInMs > 1 && fromMs < fadeInMs ? [fade('in', 0, fadeInMs, fadeInCurve)] : []),
    ...(fadeOutMs > 1 ? [fade('out', durationMs - fadeOutMs, fadeOutMs, fadeOutCurve)] : []),
  ]
}

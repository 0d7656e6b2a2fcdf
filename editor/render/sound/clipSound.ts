import { toTheClock } from '../../../media/soundClock'
import { num, secondsText } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import type { FilterGraph } from '../graph/filterGraph'
import { joined, type Joiner, type JoinPart } from '../graph/joins'
import { fadeExpr } from '../graph/levels'
import { sourceMsAt } from '../sourceTime'
import { clipAudioFilters } from './clipAudioFilters'
import { clipStretch, leadMs } from './clipStretch'
import type { SoundInputs } from './soundInputs'
import type { SoundPiece, TimeSpan } from './soundLanes'
import { earlyByMs, speedRuns, tempoFilters } from './tempo'

const soundFormat = (layouts: string) =>
  `aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=${layouts}`

export const SOUND_FORMAT = soundFormat('stereo')

/**
 * Makes stereo of any sound as browsers do. Left to itself FFmpeg would play a single channel 3 dB quieter, and a voice
 * would sink into its music.
 */
const AS_STEREO = [soundFormat('mono|stereo'), 'pan=stereo|FL=FL+FC|FR=FR+FC']

/** Sound is cut at samples of the timeline, so that no rounding ever adds up. */
export const samplesAt = (ms: number) => Math.round(ms * 48)

export function silence(graph: FilterGraph, samples: number): string {
  return graph.chain(
    [],
    ['anullsrc=channel_layout=stereo:sample_rate=48000', `atrim=end_sample=${num(samples)}`, SOUND_FORMAT],
  )
}

/**
 * Joins sounds whose lengths are given in samples. FFmpeg 7 ends a cross-fade as soon as its second sound has ended,
 * even when the first still plays; so that one goes on in silence, and the result is cut.
 */
export function soundJoiner(graph: FilterGraph): Joiner {
  return {
    concat: streams => graph.chain(streams, [`concat=n=${num(streams.length)}:v=0:a=1`]),
    cross: (left, right, at, { length, overlap }) =>
      graph.chain(
        [left, graph.chain(right, ['apad'])],
        [`acrossfade=ns=${num(overlap)}`, `atrim=end_sample=${num(at + length)}`, 'asetpts=N/SR/TB'],
      ),
  }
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
  const stretch = clipStretch(clip, piece)
  const readS = (source.fromMs - readFromMs) / 1000
  const playedS = (source.toMs - source.fromMs) / 1000
  const prefix = `c${graph.inputs.length}x${samplesAt(piece.fromMs)}`

  const length = samplesAt(piece.toMs) - samplesAt(piece.fromMs)
  const missingMs = missingBefore(clip, stretch, source)
  const played = graph.chain(stream, [
    `atrim=start=${num(readS, 6)}:end=${num(readS + playedS, 6)}`,
    `asetpts=PTS-${num(readS, 6)}/TB`,
    toTheClock(48_000),
    ...AS_STEREO,
    ...exactly(playedS),
    clip.reversed && 'areverse',
    missingMs > 0.5 && `adelay=${num(samplesAt(missingMs))}S:all=1`,
  ])
  return graph.chain(atSpeed(graph, played, clip, stretch), [
    ...clipAudioFilters(clip, stretch, prefix),
    ...fadeFilters(clip, stretch),
    `apad=whole_len=${num(length)}`,
    `atrim=end_sample=${num(length)}`,
  ])
}

/** How long neighbouring speeds are heard together, so that no step is heard between them. */
const CROSSING_MS = 12

/** Plays a source, which starts with the lead of the stretch, at the clip's speeds. */
function atSpeed(graph: FilterGraph, stream: string, clip: EditorClip, stretch: TimeSpan): string {
  if (leadMs(clip) === 0) return stream
  const runs = speedRuns(clip, stretch)
  const startMs = sourceMsAt(clip, stretch.fromMs - leadMs(clip))
  const copies = runs.length > 1 ? graph.copies(stream, runs.length, 'asplit') : [stream]
  const parts = runs.map(({ fromMs, toMs, speed }, i): JoinPart => {
    const lengthMs = toMs - fromMs + (i < runs.length - 1 ? CROSSING_MS : 0)
    const length = samplesAt(lengthMs)
    const ownLeadMs = leadMs(clip) / 2
    const readMs = Math.abs(sourceMsAt(clip, fromMs) - startMs) - ownLeadMs * speed
    const skipped = samplesAt(ownLeadMs - earlyByMs(speed) + Math.min(0, readMs) / speed)
    const endMs = readMs + (ownLeadMs + lengthMs + leadMs(clip)) * speed
    const stream = graph.chain(copies[i] ?? '', [
      `atrim=start_sample=${num(samplesAt(Math.max(0, readMs)))}:end_sample=${num(samplesAt(endMs))}`,
      'asetpts=PTS-STARTPTS',
      ...tempoFilters(speed),
      `atrim=start_sample=${num(Math.max(0, skipped))}`,
      'asetpts=PTS-STARTPTS',
      `apad=whole_len=${num(length)}`,
      `atrim=end_sample=${num(length)}`,
    ])
    return { stream, length, overlap: i > 0 ? samplesAt(CROSSING_MS) : 0 }
  })
  return joined(parts, soundJoiner(graph))
}

/** What the source lacks at the beginning: a transition, or the lead, can ask for sound from before its start. */
function missingBefore(clip: EditorClip, { fromMs }: TimeSpan, source: TimeSpan): number {
  const foundMs = clip.reversed ? source.toMs : source.fromMs
  return Math.abs(foundMs - sourceMsAt(clip, fromMs - leadMs(clip)))
}

/** Sound comes in packets; one that begins this long before a fade-out can still reach into it. */
const LONGEST_PACKET_MS = 500

/** Each sample is faded by itself, which is heard as one smooth change and costs nothing while there is no fade. */
function fadeFilters(clip: EditorClip, { fromMs }: TimeSpan): string[] {
  const { durationMs, fadeInMs = 0, fadeOutMs = 0 } = clip
  const time = `(t+${secondsText(fromMs)})`
  const gain = fadeExpr(clip, time)
  if (!gain) return []
  const fadeOutFromMs = fadeOutMs > 1 ? durationMs - fadeOutMs - LONGEST_PACKET_MS : durationMs
  const isFading = `lt(${time},${secondsText(fadeInMs)})+gt(${time},${secondsText(fadeOutFromMs)})`
  return [`aeval='val(ch)*${gain}':c=same:enable='${isFading}'`]
}

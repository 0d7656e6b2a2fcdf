import type { HeardPiece } from './heardPieces'
import { silenceSongs } from './songs'
import { frameSamples, joined, speechStretches, type Stretch } from './speechStretches'
import type { HeardSound } from './voiceActivity'

/** The sound of a timeline wherever somebody speaks, and silence elsewhere. */
export interface SpokenSound extends HeardSound {
  stretches: Stretch[]
}

/** In hundredths of a second, what stays beside speech: the quiet that recognition needs around the words. */
const keptAround = 25

/**
 * What is said from `startMs` on, without the music under it. Loud music hides speech from any listener: recordings
 * that play at the same time are handed to `listenTo` one after the other, and only what they say is mixed.
 */
export async function spokenSound(
  pieces: readonly HeardPiece[],
  startMs: number,
  listenTo: (pieces: HeardPiece[], recordings: Stretch[]) => Promise<HeardSound>,
): Promise<SpokenSound> {
  const spoken: SpokenSound = { samples: new Int16Array(), activity: new Float32Array(), stretches: [] }
  for (const voice of oneAtATime(pieces)) {
    const recordings = recordingsIn(voice, startMs)
    const sound = await listenTo(voice, recordings)
    silenceSongs(voice, startMs, sound)
    const { samples, activity } = sound
    const stretches = recordings.flatMap(recording => speechIn(recording, sound))
    if (stretches.length === 0) continue
    if (spoken.samples.length === 0) {
      spoken.samples = new Int16Array(samples.length)
      spoken.activity = new Float32Array(activity.length)
    }
    addSpeech(spoken.samples, samples, stretches)
    spoken.activity = spoken.activity.map((likelihood, at) => Math.max(likelihood, activity[at] ?? 0))
    spoken.stretches = joined([...spoken.stretches, ...stretches].sort((a, b) => a.from - b.from))
  }
  return spoken
}

/** Shares pieces out, so that no two of a share are heard at the same time. */
function oneAtATime(pieces: readonly HeardPiece[]): HeardPiece[][] {
  const shares: { pieces: HeardPiece[]; endMs: number }[] = []
  for (const piece of pieces.toSorted((a, b) => a.startMs - b.startMs)) {
    const endMs = piece.startMs + piece.durationMs
    const free = shares.find(share => share.endMs <= piece.startMs + 1) // times are rounded
    if (free) {
      free.pieces.push(piece)
      free.endMs = endMs
    } else shares.push({ pieces: [piece], endMs })
  }
  return shares.map(share => share.pieces)
}

/** Where each recording is heard. Clips of one that follow each other are one: its voice and noise stay the same. */
function recordingsIn(pieces: readonly HeardPiece[], startMs: number): Stretch[] {
  const frameAt = (ms: number) => Math.max(0, Math.ceil((ms - startMs) / 10))
  const recordings: Stretch[] = []
  pieces.forEach((piece, index) => {
    const to = frameAt(piece.startMs + piece.durationMs)
    const last = recordings.at(-1)
    if (last && piece.fileId === pieces[index - 1]?.fileId) last.to = to
    else recordings.push({ from: frameAt(piece.startMs), to })
  })
  return recordings
}

function speechIn({ from, to }: Stretch, { samples, activity }: HeardSound): Stretch[] {
  const recorded = samples.subarray(from * frameSamples, to * frameSamples)
  return speechStretches(recorded, activity.subarray(from, to)).map(speech => ({
    from: from + speech.from,
    to: from + speech.to,
  }))
}

function addSpeech(to: Int16Array, samples: Int16Array, stretches: readonly Stretch[]): void {
  let at = 0
  for (const stretch of stretches) {
    at = Math.max(at, (stretch.from - keptAround) * frameSamples)
    const end = Math.min(to.length, (stretch.to + keptAround) * frameSamples)
    for (; at < end; at++) {
      const sum = (to[at] ?? 0) + (samples[at] ?? 0)
      to[at] = Math.max(-32_768, Math.min(32_767, sum))
    }
  }
}

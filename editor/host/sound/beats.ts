/** Length of one frame of an onset envelope. */
export const HOP_MS = 10
export const MIN_BPM = 60
export const MAX_BPM = 190

const BEATS_PER_BAR = 4
const ONSET_THRESHOLD = 0.28
const ONSET_GAP_MS = 70

/** Numbers over time, one per frame, between 0 and 1. */
type Envelope = ArrayLike<number>

export function toMono(channels: readonly ArrayLike<number>[], length: number): Float32Array {
  const mono = new Float32Array(length)
  for (const channel of channels) {
    for (let i = 0; i < Math.min(length, channel.length); i++) mono[i] = (mono[i] ?? 0) + (channel[i] ?? 0)
  }
  return channels.length > 0 ? mono.map(sum => sum / channels.length) : mono
}

/** A beat that falls between two frames counts with both. */
const weightAt = (envelope: Envelope, i: number) =>
  (envelope[i] ?? 0) + 0.5 * (envelope[i - 1] ?? 0) + 0.5 * (envelope[i + 1] ?? 0)

/** The first beat's frame, when beats come every `period` frames. */
export function estimatePhase(envelope: Envelope, period: number): number {
  const sums: number[] = []
  for (let offset = 0; offset < period; offset++) {
    let sum = 0
    for (let i = offset; i < envelope.length; i += period) sum += weightAt(envelope, i)
    sums.push(sum)
  }
  return indexOfLargest(sums)
}

/** Which beat of a bar is its first. The period is at least 1. */
export function estimateDownbeatPhase(
  envelope: Envelope,
  period: number,
  phase: number,
  beatsPerBar = BEATS_PER_BAR,
): number {
  const bins = new Array<number>(beatsPerBar).fill(0)
  for (let beat = 0, i = phase; i < envelope.length; beat++, i += period) {
    const bin = beat % beatsPerBar
    bins[bin] = (bins[bin] ?? 0) + weightAt(envelope, i)
  }
  return indexOfLargest(bins)
}

/** Times in milliseconds at which something begins to sound. */
export function pickOnsets(envelope: Envelope, hopMs = HOP_MS, threshold = ONSET_THRESHOLD): number[] {
  const onsets: number[] = []
  let lastMs = -Infinity
  for (let i = 1; i < envelope.length - 1; i++) {
    const value = envelope[i] ?? 0
    const isPeak = value >= threshold && value >= (envelope[i - 1] ?? 0) && value >= (envelope[i + 1] ?? 0)
    const atMs = i * hopMs
    if (!isPeak || atMs - lastMs < ONSET_GAP_MS) continue
    onsets.push(Math.round(atMs))
    lastMs = atMs
  }
  return onsets
}

/** The first one wins a tie. */
const indexOfLargest = (values: readonly number[]) => Math.max(0, values.indexOf(Math.max(...values)))

import { clamp } from '../../model/numbers'
import { findSections, type Section } from './sections'

/** Length of one frame of an envelope. */
export const HOP_MS = 10
export const MIN_BPM = 60
export const MAX_BPM = 190

const LIKELY_BPM = 120
const BEATS_PER_BAR = 4
const ONSET_THRESHOLD = 0.28
const ONSET_GAP_MS = 70

/** Numbers over time, one per frame. */
type Envelope = ArrayLike<number>

export interface BeatAnalysis {
  bpm: number
  /** From 0, for an even grid laid over no pulse at all, to 1. */
  confidence: number
  /** All times count from the start of the sound. */
  beatMs: number[]
  /** The first beats of the bars. */
  downbeatMs: number[]
  onsetMs: number[]
  sections: Section[]
  durationMs: number
}

/** How loud the sound is over time. */
export function rmsEnvelope(samples: Float32Array, sampleRate: number, hopMs = HOP_MS): Float32Array {
  const hop = Math.max(1, Math.round((sampleRate * hopMs) / 1000))
  const envelope = new Float32Array(Math.max(1, Math.floor(samples.length / hop)))
  for (let frame = 0; frame < envelope.length; frame++) {
    const from = frame * hop
    const to = Math.min(samples.length, from + 2 * hop)
    let sum = 0
    for (let i = from; i < to; i++) sum += (samples[i] ?? 0) ** 2
    envelope[frame] = Math.sqrt(sum / Math.max(1, to - from))
  }
  return envelope
}

/** How much louder it becomes from frame to frame; the greatest rise is 1. */
export function onsetEnvelope(loudness: Envelope): Float32Array {
  const rises = Float32Array.from(loudness, (value, i) =>
    i === 0 ? 0 : Math.max(0, value - (loudness[i - 1] ?? 0)),
  )
  const greatest = rises.reduce((a, b) => Math.max(a, b), 0)
  return greatest > 0 ? rises.map(rise => rise / greatest) : rises
}

export interface TempoEstimate {
  /** From beat to beat. */
  periodFrames: number
  bpm: number
  /** 0 when nothing repeats. */
  strength: number
}

/** Finds the distance at which the onsets repeat best. Of doubles and halves, the one nearer to 120 BPM wins. */
export function estimateTempo(onsets: Envelope, hopMs = HOP_MS): TempoEstimate {
  const shortest = Math.max(2, Math.round(60_000 / MAX_BPM / hopMs))
  const longest = Math.max(shortest + 1, Math.round(60_000 / MIN_BPM / hopMs))
  const bpmOf = (lag: number) => 60_000 / (lag * hopMs)
  let best: TempoEstimate = { periodFrames: shortest, bpm: 0, strength: 0 }
  if (onsets.length < 2 * longest) return { ...best, bpm: bpmOf(shortest) } // too short to tell

  for (let lag = shortest; lag <= longest; lag++) {
    const pairs = onsets.length - lag
    let sum = 0
    for (let i = 0; i < pairs; i++) sum += (onsets[i] ?? 0) * (onsets[i + lag] ?? 0)
    const bpm = bpmOf(lag)
    const strength = sum / pairs / (1 + 0.6 * Math.abs(Math.log2(bpm / LIKELY_BPM)))
    if (strength > best.strength) best = { periodFrames: lag, bpm, strength }
  }
  return best
}

/** A beat that falls between two frames counts with both. */
const weightAt = (envelope: Envelope, i: number) =>
  (envelope[i] ?? 0) + 0.5 * (envelope[i - 1] ?? 0) + 0.5 * (envelope[i + 1] ?? 0)

/** The frames of an even grid. */
function* gridOf(length: number, period: number, phase: number): Generator<number> {
  for (let i = phase; i < length; i += period) yield i
}

function sumOnGrid(envelope: Envelope, period: number, phase: number): number {
  let sum = 0
  for (const i of gridOf(envelope.length, period, phase)) sum += weightAt(envelope, i)
  return sum
}

/** The first beat's frame, when beats come every `period` frames. */
export function estimatePhase(envelope: Envelope, period: number): number {
  return indexOfLargest(Array.from({ length: period }, (_, phase) => sumOnGrid(envelope, period, phase)))
}

/** How much of what begins to sound does so on the grid. */
export function gridConfidence(envelope: Envelope, period: number, phase: number): number {
  const count = [...gridOf(envelope.length, period, phase)].length
  let sum = 0
  for (let i = 0; i < envelope.length; i++) sum += envelope[i] ?? 0
  const mean = sum / Math.max(1, envelope.length)
  if (count === 0 || mean <= 0) return 0
  const onGrid = sumOnGrid(envelope, period, phase) / (2 * count)
  return clamp((onGrid / mean - 1) / 3, 0, 1)
}

/** Which beat of a bar is its first. The period is at least 1. */
export function estimateDownbeatPhase(
  envelope: Envelope,
  period: number,
  phase: number,
  beatsPerBar = BEATS_PER_BAR,
): number {
  return indexOfLargest(
    Array.from({ length: beatsPerBar }, (_, beat) =>
      sumOnGrid(envelope, period * beatsPerBar, phase + beat * period),
    ),
  )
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

export function analyseSamples(samples: Float32Array, sampleRate: number): BeatAnalysis {
  const durationMs = Math.round((samples.length / sampleRate) * 1000)
  const loudness = rmsEnvelope(samples, sampleRate)
  const onsets = onsetEnvelope(loudness)
  const { periodFrames, bpm } = estimateTempo(onsets)
  const phase = estimatePhase(onsets, periodFrames)
  const downbeat = estimateDownbeatPhase(onsets, periodFrames, phase)
  const beatMs = [...gridOf(durationMs / HOP_MS + 1e-9, periodFrames, phase)].map(frame => frame * HOP_MS)
  return {
    bpm: Math.round(bpm * 10) / 10,
    confidence: Math.round(gridConfidence(onsets, periodFrames, phase) * 100) / 100,
    beatMs,
    downbeatMs: beatMs.filter((_, beat) => beat % BEATS_PER_BAR === downbeat),
    onsetMs: pickOnsets(onsets),
    sections: findSections(loudness, HOP_MS),
    durationMs,
  }
}

/** The first one wins a tie. */
const indexOfLargest = (values: readonly number[]) => Math.max(0, values.indexOf(Math.max(...values)))

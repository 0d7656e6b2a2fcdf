/*
 * Checks the sound analysis from loudness up to beats, bars and sections, and the mapping between
 * a clip's source and the timeline. Small hand-made envelopes pin exact frames, while synthetic
 * drum tracks run through the whole of `analyseSamples` with tolerances. A negative precision in
 * `toBeCloseTo` widens the tolerance: -1 allows 5, -2 allows 50 and -4 allows 5000.
 */
import { expect, test } from 'vitest'
import {
  analyseSamples,
  estimateDownbeatPhase,
  estimatePhase,
  gridConfidence,
  onsetEnvelope,
  pickOnsets,
  rmsEnvelope,
} from './beats'
import { sourceToTimeline, withinClip } from './clipTimes'
import { mixEnvelope } from './mixEnvelope'
import { drumTrack, SAMPLE_RATE } from './testing/drumTrack'

test('beats and the first beat of a bar are found where the sound is strongest', () => {
  const envelope = new Float32Array(400)
  // Beats fall on frames 7, 27, 47 and so on up to 387. Those numbered 2, 6, 10 are the loud ones,
  // hence a downbeat phase of 2.
  for (let beat = 0, i = 7; i < envelope.length; beat++, i += 20) envelope[i] = beat % 4 === 2 ? 1 : 0.4
  expect(estimatePhase(envelope, 20)).toBe(7)
  expect(estimateDownbeatPhase(envelope, 20, 7)).toBe(2)
  // The 20 beats average 0.275 against a mean of 0.0275 over all frames. Ten times the mean gives
  // (10 - 1) / 3 = 3, which is clamped to 1.
  expect(gridConfidence(envelope, 20, 7)).toBe(1)
  // A phase of 400 lies past the last frame, so the grid has no beats at all.
  expect(gridConfidence(envelope, 20, 400)).toBe(0)
  expect(estimatePhase(new Float32Array(50), 20)).toBe(0)
})

test.each([
  { peaks: [5, 6], onsets: [50] }, // one plateau
  { peaks: [5, 11], onsets: [50] },
  { peaks: [5, 12], onsets: [50, 120] },
  { peaks: [0, 19], onsets: [] }, // the edges have no neighbour to rise from
])('peaks at frames $peaks', ({ peaks, onsets }) => {
  // Frames are 10 ms long. A peak 60 ms after the last onset is dropped, one 70 ms after it is
  // kept, and 0.28 just reaches the default threshold.
  const envelope = Array.from({ length: 20 }, (_, i) => (peaks.includes(i) ? 0.28 : 0))
  expect(pickOnsets(envelope)).toEqual(onsets)
  expect(pickOnsets(envelope, 10, 0.281)).toEqual([])
})

test.each([75, 100, 120, 150])('drums at %d BPM are heard as such, with their first beats', bpm => {
  const beat = 60_000 / bpm
  const { bpm: found, confidence, beatMs, downbeatMs } = analyseSamples(drumTrack(bpm, 20, 300), SAMPLE_RATE)
  expect(found).toBeCloseTo(bpm, -0.5)
  expect(confidence).toBeGreaterThan(0.5)
  expect(beatMs[1]).toBeCloseTo(300 + beat, -2)
  expect(downbeatMs[1]).toBeCloseTo(300 + 4 * beat, -2)
})

// The search needs 200 frames, or 2 seconds. Below that it answers the shortest period, 32 frames
// or 187.5 BPM; above it, silence leaves 0 BPM. The grid is still laid every 32 frames, so 150
// frames hold 5 beats.
test.each([
  { seconds: 0, bpm: 187.5, beats: 1 },
  { seconds: 1.5, bpm: 187.5, beats: 5 }, // too short to search
  { seconds: 3, bpm: 0, beats: 10 },
])('$seconds seconds of silence have no pulse', ({ seconds, bpm, beats }) => {
  const analysis = analyseSamples(new Float32Array(seconds * SAMPLE_RATE), SAMPLE_RATE)
  expect(analysis).toMatchObject({ bpm, confidence: 0, onsetMs: [] })
  expect(analysis.beatMs).toHaveLength(beats)
})

test('quiet and loud passages are told apart', () => {
  const song = drumTrack(120, 30).map((sample, i) => (i < 12 * SAMPLE_RATE ? sample * 0.1 : sample))
  const { sections } = analyseSamples(song, SAMPLE_RATE)
  expect(sections.map(({ energy }) => energy)).toEqual(['low', 'high'])
  expect(sections[0]?.endMs).toBeCloseTo(12_000, -4)
  expect(sections.at(-1)?.endMs).toBe(30_000)
})

test('loudness is measured over time, and only rises are onsets', () => {
  // At 1000 Hz a frame steps 10 samples but measures 20, so frame 1 is half loud: the root of
  // 0.125 is 0.35.
  const samples = Float32Array.from({ length: 40 }, (_, i) => (i >= 20 ? 0.5 : 0))
  const loudness = rmsEnvelope(samples, 1000)
  expect([...loudness].map(value => Math.round(value * 100))).toEqual([0, 35, 50, 50])
  expect([...onsetEnvelope(loudness)].map(Math.round)).toEqual([0, 1, 0, 0])
})

test('the loudest of several clips sets a column', () => {
  const source = { durationMs: 1000, inMs: 0, sampleRate: 1000, samples: new Float32Array(2000).fill(0.5) }
  const peaks = mixEnvelope(
    [
      { ...source, startMs: 0 },
      { ...source, startMs: 500, volume: 2 },
      { ...source, startMs: 1000, volume: 0 },
    ],
    0,
    2000,
    4,
  )
  expect([...peaks]).toEqual([0.5, 1, 1, 0])
  expect(mixEnvelope([], 0, 1000, 0)).toHaveLength(1)

  // Only the first quarter of the recording is loud.
  const early = { ...source, startMs: 0, samples: new Float32Array(2000).fill(0.5, 0, 500) }
  // The speed climbs from 0.5 to 1.5. After 500 ms only 375 ms of source have played, so the third
  // column still touches the loud part.
  const ramp = { points: [0, 1].map(atPct => ({ atPct, speed: 0.5 + atPct })), smooth: false }
  expect([...mixEnvelope([{ ...early, speed: 2, reversed: true }], 0, 1000, 4)]).toEqual([0, 0, 0, 1])
  expect([...mixEnvelope([{ ...early, speedCurve: ramp }], 0, 1000, 4)]).toEqual([1, 1, 1, 0])
})

const clip = { startMs: 1000, durationMs: 2000, inMs: 500 }
// The clip plays from 1000 to 3000. In reverse its first source moment, 500, is heard last, at
// 3000.
test.each([
  { what: 'plain', fields: {}, sourceMs: 1500, atMs: 2000 },
  { what: 'fast', fields: { speed: 2 }, sourceMs: 2500, atMs: 2000 },
  { what: 'reversed', fields: { reversed: true as const }, sourceMs: 500, atMs: 3000 },
  {
    what: 'ramped',
    fields: {
      speedCurve: {
        points: [
          { atPct: 0, speed: 1 },
          { atPct: 1, speed: 3 },
        ],
        smooth: false,
      },
    },
    sourceMs: 500 + 1500, // after half of the clip
    atMs: 2000,
  },
])('a moment of a $what clip is found on the timeline', ({ fields, sourceMs, atMs }) => {
  expect(sourceToTimeline({ ...clip, ...fields }, sourceMs)).toBeCloseTo(atMs, -1)
})

test('a clip keeps the times inside it, with a millisecond to spare', () => {
  expect(withinClip(clip, [998, 999, 3001, 3002])).toEqual([999, 3001])
})

/*
 * Checks the mixing of channels and the search for beats and onsets on small made-up envelopes.
 */
import { expect, test } from 'vitest'
import { estimateDownbeatPhase, estimatePhase, pickOnsets, toMono } from './beats'

test('channels of any length are mixed evenly', () => {
  // The second channel ends early and counts as silence, yet the sum is still halved: (1 + 0) / 2.
  expect([...toMono([[1, 1], [0]], 2)]).toEqual([0.5, 0.5])
  expect([...toMono([], 3)]).toEqual([0, 0, 0])
})

test('beats and the first beat of a bar are found where the sound is strongest', () => {
  const envelope = new Float32Array(400)
  // Beats lie at 7, 27, 47 and so on; the loud ones start at 47, which is beat 2.
  for (let beat = 0, i = 7; i < envelope.length; beat++, i += 20) envelope[i] = beat % 4 === 2 ? 1 : 0.4
  expect(estimatePhase(envelope, 20)).toBe(7)
  expect(estimateDownbeatPhase(envelope, 20, 7)).toBe(2)
  expect(estimatePhase(new Float32Array(50), 20)).toBe(0)
  expect(estimatePhase(envelope, 0)).toBe(0)
})

test.each([
  { peaks: [5, 6], onsets: [50] }, // one plateau
  { peaks: [5, 11], onsets: [50] },
  { peaks: [5, 12], onsets: [50, 120] },
  { peaks: [0, 19], onsets: [] }, // the edges have no neighbour to rise from
])('peaks at frames $peaks', ({ peaks, onsets }) => {
  // Frames are 10 ms long and onsets need a gap of 70: frame 11 comes 60 ms after frame 5, frame
  // 12 exactly 70.
  const envelope = Array.from({ length: 20 }, (_, i) => (peaks.includes(i) ? 0.28 : 0))
  expect(pickOnsets(envelope)).toEqual(onsets)
  expect(pickOnsets(envelope, 10, 0.281)).toEqual([])
})

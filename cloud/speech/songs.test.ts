/*
 * Checks when `silenceSongs` wipes voice activity and when it leaves it alone, with steady levels
 * in place of real sound.
 */
import { expect, test } from 'vitest'
import { silenceSongs } from './songs'
import { frameSamples } from './speechStretches'

/** Three seconds with a voice and three without, of which the first are taken for speech with this likelihood. */
test.each([
  { what: 'singing over a band', likelihood: 0.7, voices: 0 },
  { what: 'singing in a film', likelihood: 0.7, isOnlySound: false },
  { what: 'speech in a noisy street', likelihood: 0.95 },
  { what: 'faint speech', likelihood: 0.7, between: 100 },
])('$what', ({ likelihood, isOnlySound = true, between = 3000, voices = 300 }) => {
  const samples = new Int16Array(600 * frameSamples).fill(3000, 0, 300 * frameSamples)
  // At 3000 the gaps are as loud as the voice, as in a song; at 100 they are some 30 dB softer,
  // far beyond the 10 dB allowed.
  samples.fill(between, 300 * frameSamples)
  const activity = new Float32Array(600).fill(likelihood, 0, 300)
  const piece = { fileId: 'a', sourceMs: 0, speed: 1, volume: 1, reversed: false, isOnlySound }
  // Both pieces share one file, so their 600 frames of 10 ms are judged together.
  const pieces = [2000, 5000].map(startMs => ({ ...piece, startMs, durationMs: 3000 }))
  silenceSongs(pieces, 2000, { samples, activity })
  expect(activity.filter(Boolean)).toHaveLength(voices)
})

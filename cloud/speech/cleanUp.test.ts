/*
 * Puts a take with known noise through the voice clean-up and measures the result against the
 * sound it was made from. The spoken sentences are kept both clean and mixed with noise, along
 * with the place of each sentence and pause, so pauses can be checked for loudness and sentences
 * for likeness. All files are decoded at the same rate to one channel, which lets the same sample
 * positions serve for all three. A file without sound must be refused.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'
import { speak } from './voices/speak'
import { speechRate } from './voices/speechRate'
import { wavHeader } from './wavHeader'

const pauseMs = 1500

/** Two sentences with a pause before, between and after them, in a noisy room. */
async function noisyTake(folder: string) {
  const sounds = await speak([
    { text: 'The weather was clear when we left the valley.', voice: 'rms', speed: 1 },
    { text: 'By noon the fog had swallowed the whole ridge.', voice: 'rms', speed: 1 },
  ])
  // The same array is used for all three pauses, and `places` recognises them by that identity.
  const pause = new Int16Array((pauseMs * speechRate) / 1000)
  const parts = [pause, ...sounds.flatMap(sound => [sound, pause])]
  const bytes = Buffer.concat(parts.map(part => Buffer.from(part.buffer, part.byteOffset, part.byteLength)))
  const clean = join(folder, 'clean.wav')
  const noisy = join(folder, 'noisy.wav')
  writeFileSync(clean, Buffer.concat([wavHeader(speechRate, bytes.length), bytes]))
  // The fixed seed gives the same noise in every run.
  const room = 'anoisesrc=color=pink:amplitude=0.02:sample_rate=48000:seed=7'
  // The noise has no end of its own, so the mix stops with the voice; without `normalize=0` the
  // voice would be turned down.
  const mix = '[0]aresample=48000[voice];[voice][1]amix=duration=first:normalize=0'
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-i',
    clean,
    '-f',
    'lavfi',
    '-i',
    room,
    '-filter_complex',
    mix,
    noisy,
  ])
  let at = 0
  const places = parts.map(part => {
    const from = at
    at += part.length
    return { from, to: at, isPause: part === pause }
  })
  return { clean, noisy, places }
}

function samplesOf(file: string): Float64Array {
  const args = ['-v', 'error', '-i', file, '-ac', '1', '-ar', String(speechRate), '-f', 'f64le', 'pipe:1']
  // The samples take 8 bytes each and would soon exceed Node's default of 1 MiB for captured
  // output.
  const bytes = execFileSync('ffmpeg', args, { maxBuffer: 2 ** 28 })
  // Copied because a Float64Array must start at a multiple of 8 bytes, which a Buffer's offset
  // need not be.
  return new Float64Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length))
}

/**
 * The tiny addend keeps complete silence at -120 dB instead of -Infinity.
 */
const powerDb = (samples: Float64Array) =>
  10 * Math.log10(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length + 1e-12)

/**
 * Gives 1 for the same waveform at any loudness and about 0 for unrelated sounds. A shift in time
 * lowers it too, so it also shows whether speech stayed in its place.
 */
function likeness(a: Float64Array, b: Float64Array): number {
  const dot = (x: Float64Array, y: Float64Array) =>
    x.reduce((sum, value, at) => sum + value * (y[at] ?? 0), 0)
  return dot(a, b) / Math.sqrt(dot(a, a) * dot(b, b))
}

test('a noisy take gets at least 15 dB quieter in its pauses, with the speech intact and in its place', async () => {
  const { folder, baseUrl, person } = await testCloud()
  const { send, upload, accessToken } = await person('ann')
  const { clean, noisy, places } = await noisyTake(folder)
  const { id } = await upload('take.wav', new Uint8Array(readFileSync(noisy)))

  const answer = await send('POST', '~/video-editor/voice-cleanup', { orgFileId: id, strength: 'standard' })
  const { streamPath, noiseFloorBeforeDb, noiseFloorAfterDb, strength } = answer.body.data
  expect(strength).toBe('standard')
  expect(noiseFloorBeforeDb - noiseFloorAfterDb).toBeGreaterThan(15)

  const file = await fetch(baseUrl + streamPath, { headers: { authorization: `Bearer ${accessToken}` } })
  const cleaned = join(folder, 'cleaned.mp3')
  writeFileSync(cleaned, Buffer.from(await file.arrayBuffer()))
  const [original, before, after] = [clean, noisy, cleaned].map(samplesOf) as [
    Float64Array,
    Float64Array,
    Float64Array,
  ]
  // A quarter of a second is left out at both ends of a pause, which leaves 1 s of its 1.5 s to
  // measure.
  const edge = speechRate / 4 // the room dies away
  for (const { from, to, isPause } of places) {
    if (isPause) {
      const quieter =
        powerDb(before.subarray(from + edge, to - edge)) - powerDb(after.subarray(from + edge, to - edge))
      expect(quieter).toBeGreaterThan(15)
    } else expect(likeness(original.subarray(from, to), after.subarray(from, to))).toBeGreaterThan(0.9)
  }
})

test('a film without sound is refused in words', async () => {
  const { send, upload } = await (await testCloud()).person('ann')
  // The upload itself is accepted; the refusal comes when the clean-up is asked for.
  const { id } = await upload('notes.txt', 'words')
  const answer = await send('POST', '~/video-editor/voice-cleanup', { orgFileId: id })
  expect(answer.status).toBe(422)
  expect(answer.body.error).toContain('no sound')
})

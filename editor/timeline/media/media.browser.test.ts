/*
 * Runs thumbnails, waveforms and decoding in a real browser, with generated films and recordings
 * instead of stubbed media. The first tests go through the background queue and wait until nothing
 * is pending; the others call the decoding functions directly. Caches and the pause switch are
 * shared by the whole module, so they are reset after each test.
 */
import { commands } from 'vitest/browser'
import { afterEach, expect, test, vi } from 'vitest'
import { setBackgroundWorkPaused, useBackgroundWork } from '../../services/backgroundWork'
import { clearThumbnailCache, useClipThumbnails } from './clipThumbnails'
import { clearWaveformCache, useClipWaveform } from './clipWaveform'
import { decodeAudio, decodeToMono } from './decodeAudio'
import { clearMediaFetchCache } from './mediaFetch'
import { openSoundPieces } from './soundPieces'

afterEach(() => {
  setBackgroundWorkPaused(false)
  clearThumbnailCache()
  clearWaveformCache()
  clearMediaFetchCache()
  vi.restoreAllMocks()
})

const filmOf = (seconds: number) => commands.makeFootage({ seconds, width: 320, height: 180, frameBits: 6 })

/** An uncompressed recording, made of a function of time for each channel. */
function recording(seconds: number, ...channels: ((s: number) => number)[]): Blob {
  const rate = 8000
  const frames = seconds * rate
  // The header takes 44 bytes and each sample 2, so four seconds of one channel make 44 + 4 * 8000
  // * 2 = 64,044 bytes.
  const bytes = new DataView(new ArrayBuffer(44 + frames * channels.length * 2))
  const text = (at: number, letters: string) =>
    [...letters].forEach((letter, i) => bytes.setUint8(at + i, letter.charCodeAt(0)))
  text(0, 'RIFF')
  bytes.setUint32(4, bytes.byteLength - 8, true)
  text(8, 'WAVEfmt ')
  bytes.setUint32(16, 16, true)
  bytes.setUint16(20, 1, true)
  bytes.setUint16(22, channels.length, true)
  bytes.setUint32(24, rate, true)
  bytes.setUint32(28, rate * channels.length * 2, true)
  bytes.setUint16(32, channels.length * 2, true)
  bytes.setUint16(34, 16, true)
  text(36, 'data')
  bytes.setUint32(40, frames * channels.length * 2, true)
  for (let frame = 0; frame < frames; frame++) {
    channels.forEach((channel, i) =>
      bytes.setInt16(44 + (frame * channels.length + i) * 2, channel(frame / rate) * 32_767, true),
    )
  }
  return new Blob([bytes], { type: 'audio/wav' })
}

test('a film gets twelve pictures, once background work may run', async () => {
  const url = new URL(await filmOf(2), location.href).href
  const { pending } = useBackgroundWork()
  setBackgroundWorkPaused(true)
  const { frames } = useClipThumbnails(url)
  // A second request for the same address gets the same ref and starts no second job, which is why
  // only one is pending below.
  expect(useClipThumbnails(url).frames).toBe(frames)
  await new Promise(resolve => setTimeout(resolve, 50))
  expect([pending.value, frames.value.length]).toEqual([1, 0])
  setBackgroundWorkPaused(false)
  await vi.waitFor(() => expect(pending.value).toBe(0))
  // A picture equal to an earlier one would give that one's index, so this list proves that all
  // twelve differ.
  expect(frames.value.map(frame => frames.value.indexOf(frame))).toEqual([
    0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11,
  ])
})

test('a waveform rises where the sound does; a file that can’t be had has none and is asked for once', async () => {
  const loudLater = URL.createObjectURL(recording(4, s => Math.sin(s * 2000) * (s < 2 ? 0.1 : 0.8)))
  const ask = vi.spyOn(window, 'fetch')
  const peaks = useClipWaveform(loudLater)
  const missing = useClipWaveform('/nothing/here')
  await vi.waitFor(() => expect(useBackgroundWork().pending.value).toBe(0))
  expect(peaks.value).toHaveLength(400)
  // Peak 100 lies one second in and peak 300 three seconds in. Relative to the loudest part, the
  // quiet one is 0.1 / 0.8 = 0.125.
  expect([peaks.value[100], peaks.value[300]]).toEqual([expect.closeTo(0.125, 1), expect.closeTo(1, 1)])
  expect(missing.value).toEqual([])
  expect(await decodeToMono('/nothing/here')).toBeNull()
  // The waveform and decodeToMono both need these bytes, and the second finds the remembered
  // failure instead of asking again.
  expect(ask.mock.calls.filter(([url]) => url === '/nothing/here')).toHaveLength(1)
})

test('mixed to one channel, opposite sounds cancel out', async () => {
  const mono = await decodeToMono(
    URL.createObjectURL(
      recording(
        1,
        () => 0.5,
        () => -0.5,
      ),
    ),
  )
  // One second has as many samples as the rate says, whatever rate the recording itself was made
  // at.
  expect(mono?.samples.length).toBe(mono?.sampleRate)
  expect(mono?.samples.every(sample => Math.abs(sample) < 0.001)).toBe(true)
})

test.each([
  { name: 'a film', media: async () => (await fetch(await filmOf(30))).blob(), seconds: 30 },
  { name: 'a recording', media: async () => recording(600, s => Math.sin(s * 2000) * 0.5), seconds: 600 },
])('$name that is too long is heard in pieces that leave nothing out', async ({ media, seconds }) => {
  const file = await media()
  const read = vi.fn(async (from: number, to: number) => {
    return new Uint8Array(await file.slice(from, to).arrayBuffer())
  })
  const pieces = await openSoundPieces({ size: file.size, read })
  let heard = 0
  for (let index = 0; index < (pieces?.count ?? 0); index++) {
    const piece = await pieces?.read(index)
    if (!pieces || !piece) throw new Error('No piece')
    const sound = await decodeAudio(piece.buffer)
    // Every piece but the first begins with a lead that belongs to the sound before it. Counted
    // in, it would make the total too long.
    const samples = sound.getChannelData(0).subarray(index > 0 ? pieces.leadSamples : 0)
    // At 44,100 samples a second this is a little under half a second, so a piece that begins with
    // a longer silence fails.
    expect(Math.max(...samples.subarray(0, 20_000))).toBeGreaterThan(0.05)
    heard += samples.length / sound.sampleRate
  }
  expect(pieces?.count).toBeGreaterThan(1)
  // The total may be off by less than half a second, so a lost piece shows up only if it is longer
  // than that.
  expect(heard).toBeCloseTo(seconds, 0)
  // In a film, sound and pictures alternate: read one by one, its frames would take minutes.
  expect(read.mock.calls.length).toBeLessThan(20)
})

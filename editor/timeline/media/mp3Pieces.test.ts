/*
 * Checks how mp3Pieces cuts files made up of bare frame heads. Each head carries its own index, so
 * a test can read which frame a piece begins with.
 */
import { expect, test } from 'vitest'
import { mp3Pieces } from './mp3Pieces'

const FRAME_BYTES = 417 // 1152 samples at 44.1 kHz and 128 kbit/s

/** Frames that only have their heads, the index in the fifth and sixth byte. */
function mp3(frames: number, { tag = [] as number[], rest = 0 } = {}): ArrayBuffer {
  const bytes = new Uint8Array(tag.length + frames * FRAME_BYTES + rest)
  bytes.set(tag)
  for (let i = 0; i < frames; i++) {
    // 0x90 stands for 128 kbit/s at 44.1 kHz: 1152 * 125 * 128 / 44,100 rounds down to 417 bytes.
    bytes.set([0xff, 0xfb, 0x90, 0, i >> 8, i & 0xff], tag.length + i * FRAME_BYTES)
  }
  return bytes.buffer
}

const firstFrameOf = (piece: ArrayBuffer) => new DataView(piece).getUint16(4)

test('pieces begin with a frame, a few before their own sound, and leave nothing out', () => {
  const pieces = mp3Pieces(mp3(1000, { rest: 128 })) ?? []
  // Cuts fall at frames 392 and 784, and each later piece starts ten frames sooner.
  expect(pieces.map(({ bytes }) => firstFrameOf(bytes))).toEqual([0, 382, 774])
  // Ten frames of 1152 samples are 11,520.
  expect(pieces.map(({ leadS }) => Math.round(leadS * 44_100))).toEqual([0, 11_520, 11_520])
  expect(pieces.map(({ bytes }) => bytes.byteLength / FRAME_BYTES)).toEqual([
    392,
    402,
    226 + 128 / FRAME_BYTES,
  ])
})

test('a title before the sound stays with the first piece', () => {
  // The last two length bytes, 1 and 2, mean 1 * 128 + 2 = 130 bytes after the ten of the tag's
  // head.
  const tag = [...'ID3'].map(letter => letter.charCodeAt(0)).concat([4, 0, 0, 0, 0, 1, 2], Array(130).fill(0))
  const pieces = mp3Pieces(mp3(400, { tag })) ?? []
  expect(pieces[0]?.bytes.byteLength).toBe(tag.length + 392 * FRAME_BYTES)
  expect(firstFrameOf(pieces[1]?.bytes ?? new ArrayBuffer(8))).toBe(382)
})

test.each([
  { what: 'no sound', file: new ArrayBuffer(0) },
  { what: 'another format', file: new TextEncoder().encode('RIFF....WAVEfmt ').buffer },
  { what: 'frames that break off', file: mp3(5, { rest: 10_000 }) },
])('$what is not cut', ({ file }) => {
  expect(mp3Pieces(file)).toBeNull()
})

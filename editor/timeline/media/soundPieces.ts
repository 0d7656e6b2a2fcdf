import type { MediaFile } from './mediaFile'
import { openMp4Audio } from './mp4Audio'

/** A long file's sound in pieces that follow each other, each in a form that can be decoded by itself. */
export interface SoundPieces {
  count: number
  read(index: number): Promise<Uint8Array<ArrayBuffer>>
  /** Decoded samples at the start of every piece but the first that only ready the decoder. */
  leadSamples: number
}

/** Some twenty seconds each. */
const AAC_FRAMES = 860
const PLAIN_BYTES = 4 * 1024 ** 2
const PACKED_BYTES = 512 * 1024
const SAMPLES_OF_FRAME = 1024

/** Null for formats that can't be entered in the middle. */
export async function openSoundPieces(file: MediaFile): Promise<SoundPieces | null> {
  const head = await file.read(0, 4096)
  const text = (from: number, to: number) => String.fromCharCode(...head.subarray(from, to))

  if (text(4, 8) === 'ftyp') {
    const track = await openMp4Audio(file)
    return (
      track && {
        count: Math.ceil(track.frameCount / AAC_FRAMES),
        read: index => track.readFrames(index * AAC_FRAMES - 1, AAC_FRAMES + (index > 0 ? 1 : 0)),
        leadSamples: SAMPLES_OF_FRAME,
      }
    )
  }
  if (text(0, 4) === 'RIFF') {
    const soundAt = text(0, head.length).indexOf('data') + 8
    if (soundAt < 8) return null
    const header = head.slice(0, soundAt)
    const frameBytes = new DataView(head.buffer).getUint16(text(0, head.length).indexOf('fmt ') + 20, true)
    const pieceBytes = alignedTo(frameBytes, PLAIN_BYTES)
    return {
      count: Math.ceil((file.size - soundAt) / pieceBytes),
      async read(index) {
        const from = soundAt + index * pieceBytes
        return joined(header, await file.read(from, Math.min(file.size, from + pieceBytes)))
      },
      leadSamples: 0,
    }
  }
  // MP3 and plain AAC are rows of frames that a decoder finds its way into.
  const isFrameRow = text(0, 3) === 'ID3' || (head[0] === 0xff && ((head[1] ?? 0) & 0xe0) === 0xe0)
  if (!isFrameRow) return null
  return {
    count: Math.ceil(file.size / PACKED_BYTES),
    read: index => file.read(index * PACKED_BYTES, Math.min(file.size, (index + 1) * PACKED_BYTES)),
    leadSamples: SAMPLES_OF_FRAME,
  }
}

const alignedTo = (unit: number, bytes: number) => Math.floor(bytes / Math.max(1, unit)) * Math.max(1, unit)

function joined(...parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}

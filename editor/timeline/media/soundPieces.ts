import type { MediaFile } from './mediaFile'
import { openMp4Audio } from './mp4Audio'

/** Reads a short piece of a long file's sound, at a position from 0 to 1, in a form that can be decoded. */
export type PieceReader = (position: number) => Promise<Uint8Array<ArrayBuffer>>

const PIECE_BYTES = 4096
/** The first one only readies the decoder. */
const AAC_FRAMES = 4

/** Null for formats that can't be entered in the middle. */
export async function openSoundPieces(file: MediaFile): Promise<PieceReader | null> {
  const head = await file.read(0, 4096)
  const text = (from: number, to: number) => String.fromCharCode(...head.subarray(from, to))

  if (text(4, 8) === 'ftyp') {
    const track = await openMp4Audio(file)
    return track && (position => track.readFrames(Math.floor(position * track.frameCount) - 1, AAC_FRAMES))
  }
  if (text(0, 4) === 'RIFF') {
    const soundAt = text(0, head.length).indexOf('data') + 8
    if (soundAt < 8) return null
    const header = head.slice(0, soundAt)
    const frameBytes = new DataView(head.buffer).getUint16(text(0, head.length).indexOf('fmt ') + 20)
    return async position => {
      const from = soundAt + alignedTo(frameBytes, position * (file.size - soundAt))
      return joined(header, await file.read(from, from + PIECE_BYTES))
    }
  }
  // MP3 and plain AAC are rows of frames that a decoder finds its way into.
  const isFrameRow = text(0, 3) === 'ID3' || (head[0] === 0xff && ((head[1] ?? 0) & 0xe0) === 0xe0)
  if (!isFrameRow) return null
  return position => {
    const from = Math.floor(position * file.size)
    return file.read(from, from + PIECE_BYTES)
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

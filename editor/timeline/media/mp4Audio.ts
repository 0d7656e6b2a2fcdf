/*
 * Finds the AAC sound of an MP4 without loading the film. readIndex hops from box to box until it
 * has the moov box, whose tables then give the decoder settings and the place and size of the
 * frames. readFrames fetches the wanted frames in a few larger reads and puts an ADTS header
 * before each, because raw MP4 frames don't say how they are to be decoded.
 */
import { atMostAtOnce } from '../../services/atMostAtOnce'
import type { MediaFile } from './mediaFile'

/** The AAC track of an MP4 or QuickTime file, whose frames can be read one by one. */
export interface Mp4Audio {
  frameCount: number
  /** Some frames from an index on, as a stream that decoders take. */
  readFrames(index: number, count: number): Promise<Uint8Array<ArrayBuffer>>
}

interface Box {
  type: string
  /** Of the box's contents. */
  start: number
  end: number
}

interface Frame {
  offset: number
  size: number
}

/** An index larger than this is not one of a camera. */
const MAX_INDEX_BYTES = 64 * 1024 ** 2
const ADTS_HEADER = 7
/** A request costs as much as reading over some pictures between two frames of sound. */
const MAX_GAP_BYTES = 512 * 1024
/** So much of a film comes into memory with each of two requests. */
const MAX_ROW_BYTES = 32 * 1024 ** 2
const MAX_REQUESTS = 2

export async function openMp4Audio(file: MediaFile): Promise<Mp4Audio | null> {
  const index = await readIndex(file)
  if (!index) return null
  const view = new DataView(index.buffer)
  // The first track with a sound handler and a sample table is taken; later sound tracks are
  // ignored.
  const table = boxesIn(view, 0, view.byteLength)
    .filter(({ type }) => type === 'trak')
    .flatMap(trak => {
      const media = find(view, trak, 'mdia')
      const handler = media && find(view, media, 'hdlr')
      // Four bytes of version and flags and four more fields stand before the handler type.
      const isSound = handler && typeAt(view, handler.start + 8) === 'soun'
      return (isSound && find(view, media, 'minf', 'stbl')) || []
    })[0]
  const config = table && aacConfig(view, table)
  const frames = config && frameTable(view, table) // of uncompressed sound, each sample would be one
  if (!config || !frames) return null

  return {
    frameCount: frames.length,
    async readFrames(index, count) {
      // slice would count a negative start from the end of the list, so it is raised to zero.
      const wanted = frames.slice(Math.max(0, index), index + count)
      // The limit is made anew for this call, so two calls at the same time don't share it.
      const inTurn = atMostAtOnce(MAX_REQUESTS)
      const parts = await Promise.all(
        neighbours(wanted).map(row =>
          inTurn(async () => {
            // Offsets in the table count from the start of the file, those in the bytes read from
            // the row's first frame.
            const from = row[0]?.offset ?? 0
            const bytes = await file.read(from, endOf(row.at(-1)))
            return row.map(({ offset, size }) =>
              withAdtsHeader(bytes.subarray(offset - from, offset - from + size), config),
            )
          }),
        ),
      )
      // Promise.all keeps the order of the rows, whichever request ends first, so the frames are
      // joined in playing order.
      return new Uint8Array(await new Blob(parts.flat()).arrayBuffer())
    },
  }
}

/** The contents of the file's index, wherever in the file it stands. */
async function readIndex(file: MediaFile): Promise<Uint8Array<ArrayBuffer> | null> {
  let at = 0
  while (at + 16 <= file.size) {
    const head = new DataView((await file.read(at, at + 16)).buffer)
    const { headLength, length, type } = boxHead(head, 0, file.size - at)
    // A box shorter than its own head would keep the loop from moving on, for ever at a length of
    // zero.
    if (length < headLength) return null
    // The size is checked before the read, so an oversized index never comes into memory.
    if (type === 'moov') return length > MAX_INDEX_BYTES ? null : file.read(at + headLength, at + length)
    at += length
  }
  return null
}

function boxHead(view: DataView, at: number, rest: number) {
  const short = view.getUint32(at)
  const type = typeAt(view, at + 4)
  // A length of 1 means that the real one follows the type in 64 bits; 0 means that the box
  // reaches to the end.
  if (short === 1 && at + 16 <= view.byteLength) {
    return { type, headLength: 16, length: Number(view.getBigUint64(at + 8)) }
  }
  return { type, headLength: 8, length: short === 0 ? rest : short }
}

function typeAt(view: DataView, at: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map(i => view.getUint8(at + i)))
}

function boxesIn(view: DataView, from: number, to: number): Box[] {
  const boxes: Box[] = []
  let at = from
  while (at + 8 <= to) {
    const { type, headLength, length } = boxHead(view, at, to - at)
    // A broken box ends the list, but those found before it are still handed out.
    if (length < headLength || at + length > to) break
    boxes.push({ type, start: at + headLength, end: at + length })
    at += length
  }
  return boxes
}

function find(view: DataView, within: Box, ...path: string[]): Box | undefined {
  let box: Box | undefined = within
  for (const type of path) box = box && boxesIn(view, box.start, box.end).find(inner => inner.type === type)
  return box
}

interface AacConfig {
  profile: number
  frequencyIndex: number
  channels: number
}

function aacConfig(view: DataView, table: Box): AacConfig | null {
  const description = find(view, table, 'stsd')
  // The entries start after version, flags and their count, eight bytes together.
  const entry = description && boxesIn(view, description.start + 8, description.end)[0]
  if (entry?.type !== 'mp4a') return null
  // The configuration follows the tag of the decoder's own data, wherever QuickTime nests it.
  let at = entry.start + 28
  while (at + 4 < entry.end && typeAt(view, at) !== 'esds') at++
  // Skips the name esds and the version and flags behind it.
  for (at += 8; at + 4 < entry.end; at++) {
    if (view.getUint8(at) !== 0x05) continue
    let data = at + 1
    // Length bytes with the high bit set are followed by another. After 05 80 80 80 02 12 10 this
    // stops at 02, and the bits are 0x1210: object type 2, frequency index 4, 2 channels.
    while (view.getUint8(data) & 0x80) data++
    const bits = view.getUint16(data + 1)
    const objectType = bits >> 11
    const frequencyIndex = (bits >> 7) & 0xf
    const channels = (bits >> 3) & 0xf
    // A 5 may also turn up inside other data; values that make no sense send the search on.
    if (objectType < 1 || objectType > 5 || frequencyIndex > 12 || channels > 7) continue
    return { profile: Math.min(objectType, 2) - 1, frequencyIndex, channels }
  }
  return null
}

/** Where each frame lies in the file. */
function frameTable(view: DataView, table: Box): Frame[] | null {
  const sizes = find(view, table, 'stsz')
  const runs = find(view, table, 'stsc')
  const wide = find(view, table, 'co64')
  const chunks = wide ?? find(view, table, 'stco')
  if (!sizes || !runs || !chunks) return null

  // When this isn't zero, it is the size of all frames and no list of sizes follows.
  const oneSize = view.getUint32(sizes.start + 4)
  const frameCount = view.getUint32(sizes.start + 8)
  const sizeOf = (frame: number) => oneSize || view.getUint32(sizes.start + 12 + frame * 4)
  const runCount = view.getUint32(runs.start + 4)
  // The file counts chunks from 1, the loop below from 0.
  const firstChunkOf = (run: number) => view.getUint32(runs.start + 8 + run * 12) - 1

  const frames: Frame[] = []
  let run = 0
  for (let chunk = 0; chunk < view.getUint32(chunks.start + 4); chunk++) {
    // A run holds until the next one begins: with runs from chunks 1 and 5, the indices 0 to 3 use
    // the first.
    while (run + 1 < runCount && firstChunkOf(run + 1) <= chunk) run++
    const perChunk = view.getUint32(runs.start + 12 + run * 12)
    const at = chunks.start + 8 + chunk * (wide ? 8 : 4)
    let offset = wide ? Number(view.getBigUint64(at)) : view.getUint32(at)
    for (let i = 0; i < perChunk && frames.length < frameCount; i++) {
      const size = sizeOf(frames.length)
      frames.push({ offset, size })
      offset += size
    }
  }
  return frames
}

const endOf = (frame: Frame | undefined) => (frame ? frame.offset + frame.size : 0)

/** Frames that lie near each other in the file are read at once. */
function neighbours(frames: readonly Frame[]): Frame[][] {
  const rows: Frame[][] = []
  for (const frame of frames) {
    const row = rows.at(-1)
    // Negative when the frame lies before the end of the last one; it then starts a row of its
    // own.
    const gap = frame.offset - endOf(row?.at(-1))
    const isNear = gap >= 0 && gap <= MAX_GAP_BYTES && endOf(frame) - (row?.[0]?.offset ?? 0) <= MAX_ROW_BYTES
    if (row && isNear) row.push(frame)
    else rows.push([frame])
  }
  return rows
}

function withAdtsHeader(frame: Uint8Array<ArrayBuffer>, config: AacConfig): Uint8Array<ArrayBuffer> {
  const { profile, frequencyIndex, channels } = config
  // The header counts itself in the length, which is spread over 13 bits in three bytes: 300 bytes
  // of sound give 307, written as 0, 38 and 3 in the top bits of the next.
  const length = frame.length + ADTS_HEADER
  const stream = new Uint8Array(length)
  stream.set([
    0xff,
    0xf1,
    (profile << 6) | (frequencyIndex << 2) | (channels >> 2),
    ((channels & 3) << 6) | (length >> 11),
    (length >> 3) & 0xff,
    ((length & 7) << 5) | 0x1f,
    0xfc,
  ])
  stream.set(frame, ADTS_HEADER)
  return stream
}

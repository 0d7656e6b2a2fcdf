import { open, type FileHandle } from 'node:fs/promises'

/**
 * Whether a film or sound ends before its content does, as a download that broke off. Its index may still tell the
 * length of the whole. A few bytes are read; files of other kinds than MP4, QuickTime, Matroska and WebM count as whole.
 */
export async function isBrokenOff(path: string): Promise<boolean> {
  const file = await open(path).catch(() => null)
  if (!file) return false
  try {
    const { size } = await file.stat()
    return ((await matroskaEnd(file)) ?? (await boxesEnd(file, size)) ?? 0) > size
  } catch {
    return false // whoever needs more of it will say that it can't be read
  } finally {
    await file.close()
  }
}

const knownBoxes = ['ftyp', 'moov', 'free', 'skip', 'wide', 'uuid', 'mdat']
/** Films have a dozen at most. A file made of empty ones would be read for hours. */
const mostBoxes = 1000

/** Where the pictures and sounds of an MP4 or QuickTime file end. It is a row of boxes that tell their size. */
async function boxesEnd(file: FileHandle, fileSize: number): Promise<number | null> {
  let [type, at] = ['', 0]
  for (let boxes = 0; at < fileSize; boxes++) {
    const head = Buffer.alloc(16) // anew, for less than that may be left
    await file.read(head, 0, head.length, at)
    type = head.toString('latin1', 4, 8)
    const shortSize = head.readUInt32BE(0)
    const size = shortSize === 1 ? Number(head.readBigUInt64BE(8)) : shortSize
    if (!knownBoxes.includes(type) || size < 8 || boxes === mostBoxes) return null
    at += size
  }
  return type === 'mdat' ? at : null
}

const matroskaHead = 0x1a45dfa3
const matroskaContent = 0x18538067

/** Where a Matroska or WebM file ends: a short head and one element with all the rest. Recordings may not tell. */
async function matroskaEnd(file: FileHandle): Promise<number | null> {
  const head = await elementEnd(file, 0, matroskaHead)
  return head && elementEnd(file, head, matroskaContent)
}

async function elementEnd(file: FileHandle, at: number, id: number): Promise<number | null> {
  const start = Buffer.alloc(12)
  await file.read(start, 0, start.length, at)
  if (start.readUInt32BE(0) !== id) return null
  // The zeros before the first 1 tell how many bytes follow; nothing but ones after it stands for "unknown".
  const more = Math.clz32(start.readUInt8(4)) - 24
  if (more > 7) return null
  const mask = (1n << BigInt(7 * (more + 1))) - 1n
  const size = (start.readBigUInt64BE(4) >> BigInt(8 * (7 - more))) & mask
  return size === mask ? null : at + 5 + more + Number(size)
}

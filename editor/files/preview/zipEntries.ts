export interface ArchiveEntry {
  /** The whole path inside the archive. */
  name: string
  dir: boolean
}

/** Reads bytes of a file from a position on; fewer where it ends. */
export type ReadPart = (start: number, length: number) => Promise<Uint8Array>

const END_BYTES = 22
const LONGEST_COMMENT = 0xffff
const ENTRY_BYTES = 46
/** Some hundred thousand entries; a larger directory is no archive that people look into. */
const LARGEST_DIRECTORY = 32 * 1024 ** 2

const END_MARK = 0x06054b50
const ENTRY_MARK = 0x02014b50
const WIDE_END_MARK = 0x06064b50
const WIDE_LOCATOR_MARK = 0x07064b50
const WIDE_LOCATOR_BYTES = 20
const IS_WIDE = 0xffffffff

const utf8 = new TextDecoder()

/** The entries of a zip archive from its directory alone, so that archives of any size can be looked into. */
export async function zipEntries(read: ReadPart, size: number): Promise<ArchiveEntry[]> {
  const tailStart = Math.max(0, size - END_BYTES - LONGEST_COMMENT - WIDE_LOCATOR_BYTES)
  const tail = viewOf(await read(tailStart, size - tailStart))
  const end = lastMark(tail, END_MARK, END_BYTES)
  const { start, length } = (await wideDirectory(read, tail, end)) ?? {
    start: tail.getUint32(end + 16, true),
    length: tail.getUint32(end + 12, true),
  }
  if (length > LARGEST_DIRECTORY) throw new RangeError(`archive directory too large: ${length} bytes`)
  return entriesOf(viewOf(await read(start, length)))
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

function lastMark(view: DataView, mark: number, recordBytes: number): number {
  for (let at = view.byteLength - recordBytes; at >= 0; at--) if (view.getUint32(at, true) === mark) return at
  throw new RangeError('not a zip archive')
}

/** Archives above 4 GB tell the place of their directory in a second record. */
async function wideDirectory(read: ReadPart, tail: DataView, end: number) {
  const locator = end - WIDE_LOCATOR_BYTES
  const isWide = tail.getUint32(end + 16, true) === IS_WIDE || tail.getUint32(end + 12, true) === IS_WIDE
  if (!isWide || locator < 0 || tail.getUint32(locator, true) !== WIDE_LOCATOR_MARK) return null
  const record = viewOf(await read(Number(tail.getBigUint64(locator + 8, true)), 56))
  if (record.getUint32(0, true) !== WIDE_END_MARK) return null
  return { length: Number(record.getBigUint64(40, true)), start: Number(record.getBigUint64(48, true)) }
}

function entriesOf(directory: DataView): ArchiveEntry[] {
  const entries: ArchiveEntry[] = []
  let at = 0
  while (at + ENTRY_BYTES <= directory.byteLength && directory.getUint32(at, true) === ENTRY_MARK) {
    const nameBytes = directory.getUint16(at + 28, true)
    const restBytes = directory.getUint16(at + 30, true) + directory.getUint16(at + 32, true)
    const nameStart = directory.byteOffset + at + ENTRY_BYTES
    const name = utf8.decode(new Uint8Array(directory.buffer, nameStart, nameBytes))
    entries.push({ name, dir: name.endsWith('/') })
    at += ENTRY_BYTES + nameBytes + restBytes
  }
  return entries
}

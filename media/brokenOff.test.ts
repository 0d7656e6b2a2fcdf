/*
 * Checks `isBrokenOff` on small made-up MP4 files, each a `ftyp` box followed by the boxes of its
 * case. A film counts as broken off when a box claims more bytes than the file has.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isBrokenOff } from './brokenOff'

let folder: string
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'broken-'))))
afterAll(() => rm(folder, { recursive: true }))

/** A box of an MP4 file; `toldSize` is what it says of itself. */
function box(type: string, size: number, toldSize = size): Buffer {
  const bytes = Buffer.alloc(size)
  bytes.writeUInt32BE(toldSize)
  bytes.write(type, 4)
  return bytes
}
/**
 * A size field of 1 says that the real size follows as 64 bits at byte 8, which 5e9 needs.
 */
function longBox(type: string, size: number, toldSize = size): Buffer {
  const bytes = box(type, size, 1)
  bytes.writeBigUInt64BE(BigInt(toldSize), 8)
  return bytes
}

/**
 * With these 2000 boxes in front, even a cut-off `mdat` is expected to go unreported.
 */
const emptyBoxes = Array.from({ length: 2000 }, () => box('free', 8))

// 91 told for 90 bytes is one too many, while 0 means that the box reaches to the end of the file.
test.each([
  { film: 'all there', rest: [box('mdat', 90)], isBroken: false },
  { film: 'cut off', rest: [box('mdat', 90, 91)], isBroken: true },
  { film: 'of many gigabytes that is cut off', rest: [longBox('mdat', 90, 5e9)], isBroken: true },
  { film: 'that goes on to the end of its file', rest: [box('mdat', 90, 0)], isBroken: false },
  { film: 'of nothing but empty boxes', rest: [...emptyBoxes, box('mdat', 90, 91)], isBroken: false },
  { film: 'with stray bytes behind it', rest: [box('mdat', 90), Buffer.from('end')], isBroken: false },
])('a film $film', async ({ rest, isBroken }) => {
  const path = join(folder, 'film.mp4')
  await writeFile(path, Buffer.concat([box('ftyp', 16), ...rest]))
  expect(await isBrokenOff(path)).toBe(isBroken)
})

test('what can’t be read is left to those who need more of it', async () => {
  // A folder can't be read as a film; the answer must be false, not an error.
  expect(await isBrokenOff(folder)).toBe(false)
})

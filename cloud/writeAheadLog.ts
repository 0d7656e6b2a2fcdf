import { existsSync, readFileSync } from 'node:fs'

const headerBytes = 32
const frameHeaderBytes = 24

/**
 * How many changes stand in SQLite's log behind a place where it is damaged. Whoever opens the database loses them
 * without a word. The last one may have been cut off by a crash before anybody was told of it, and doesn't count.
 */
export function changesBehindDamage(path: string): number {
  const log = existsSync(path) ? readFileSync(path) : Buffer.alloc(0)
  if (log.length <= headerBytes) return 0
  const sum = checksums(log)
  if (!sum.goesOnWith(0, 24, 24)) return Infinity
  const frameBytes = frameHeaderBytes + log.readUInt32BE(8)
  const salts = log.subarray(16, 24)
  let isWhole = true
  let lost = 0
  for (let at = headerBytes; at + frameBytes <= log.length; at += frameBytes) {
    // Frames with other salts are left over from an earlier round.
    const isOfThisRound = salts.equals(log.subarray(at + 8, at + 16))
    isWhole &&= isOfThisRound && sum.goesOnWith(at, 8, 16, frameBytes)
    const endsChange = log.readUInt32BE(at + 4) !== 0
    if (!isWhole && isOfThisRound && endsChange) lost++
  }
  return Math.max(0, lost - 1)
}

/** Each part of the log carries a sum of all before it. */
function checksums(log: Buffer) {
  const isBigEndian = (log.readUInt32BE(0) & 1) === 1
  const word = (at: number) => (isBigEndian ? log.readUInt32BE(at) : log.readUInt32LE(at))
  let [a, b] = [0, 0]
  function add(from: number, to: number): void {
    for (let at = from; at < to; at += 8) {
      a = (a + word(at) + b) >>> 0
      b = (b + word(at + 4) + a) >>> 0
    }
  }
  return {
    /** Takes in the beginning of a part and what follows its sum, and answers whether that sum is right. */
    goesOnWith(at: number, summedBytes: number, sumAt: number, partBytes = summedBytes): boolean {
      add(at, at + summedBytes)
      if (partBytes > summedBytes) add(at + sumAt + 8, at + partBytes)
      return log.readUInt32BE(at + sumAt) === a && log.readUInt32BE(at + sumAt + 4) === b
    },
  }
}

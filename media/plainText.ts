/** The text of a file that doesn't say how it was written: UTF-8, UTF-16, or the one byte a letter of older programs. */
export function plainText(bytes: Uint8Array): string {
  const zeroAt = bytes.subarray(0, 2).indexOf(0) // half of a letter: no text has one
  if (startsWith(bytes, 0xff, 0xfe) || zeroAt === 1) return new TextDecoder('utf-16le').decode(bytes)
  if (startsWith(bytes, 0xfe, 0xff) || zeroAt === 0) return new TextDecoder('utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    const text = new TextDecoder('windows-1252').decode(bytes)
    return text.replace(/[\x80-\x9f]/g, letter => above127.charAt(letter.charCodeAt(0) - 128))
  }
}

/** Windows-1252 from 128 to 159, which Node.js leaves undecoded. */
const above127 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

const startsWith = (bytes: Uint8Array, first: number, second: number) =>
  bytes[0] === first && bytes[1] === second

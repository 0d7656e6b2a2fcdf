import { editorStorage } from './storage'

/** So many bytes at the start of a cached file are kept veiled, which keeps it from playing as it lies. */
export const veiledBytes = 4096

const storageKey = 'tovu-media-cache-key-v1'
const keyLength = 32
let held: Uint8Array | null = null

/** This installation's own key. */
export function mediaCacheKey(): Uint8Array {
  held ??= storedKey() ?? newKey()
  return held
}

/**
 * Veils the head of a file, and unveils it when applied again. `offset` is the position of the first given byte
 * in the file, so a file can be handled in pieces.
 */
export function veil(bytes: Uint8Array, key: Uint8Array, offset = 0): Uint8Array {
  if (offset >= veiledBytes) return bytes
  const veiled = bytes.slice()
  const end = Math.min(bytes.length, veiledBytes - offset)
  for (let i = 0; i < end; i++) {
    const position = offset + i
    const round = Math.floor(position / key.length)
    // An odd factor keeps every bit of the key in play.
    const mask = (key[position % key.length] ?? 0) * (2 * round + 1) + position
    veiled[i] = (bytes[i] ?? 0) ^ (mask & 0xff)
  }
  return veiled
}

/** Tells files of another key apart, which would play as noise. */
export const keyMark = (key: Uint8Array) => key.reduce((mark, byte) => (Math.imul(mark, 31) + byte) | 0, 7)

function storedKey(): Uint8Array | null {
  try {
    const bytes = Uint8Array.from(atob(editorStorage().get(storageKey) ?? ''), char => char.charCodeAt(0))
    return bytes.length === keyLength ? bytes : null
  } catch {
    return null
  }
}

function newKey(): Uint8Array {
  const key = crypto.getRandomValues(new Uint8Array(keyLength))
  try {
    editorStorage().set(storageKey, btoa(String.fromCharCode(...key)))
  } catch {
    // what is cached now is fetched again after the next start
  }
  return key
}

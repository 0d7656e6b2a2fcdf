import { unzipSync } from 'fflate'

/** Of all parts together, unpacked. */
const mostBytes = 100 * 1024 ** 2

/** Unpacks only the wanted parts of an office document; fails when it is damaged or would swell beyond reason. */
export function officeParts(bytes: Uint8Array, wanted: string): (name: string) => string {
  let room = mostBytes
  const parts = unzipSync(bytes, {
    filter({ name, originalSize }) {
      if (!/\.(xml|rels)$/.test(name) || !name.startsWith(wanted)) return false
      room -= originalSize
      if (room < 0) throw new RangeError('The document is too large.')
      return true
    },
  })
  return name => new TextDecoder().decode(parts[name])
}

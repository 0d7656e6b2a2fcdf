import type { EditorComposition } from '../../model/types'
import { writeCanonicalJson } from './canonicalJson'

/** A content checksum of 32 hexadecimal digits, the same on every device. It guards against nobody. */
export function compositionHash(composition: EditorComposition | null | undefined): string {
  const hash = new TextHash()
  writeCanonicalJson(composition ?? null, piece => hash.add(piece))
  return hash.digits()
}

/** Four 32-bit lanes over a text's UTF-16 units; the first alone is FNV-1a. */
export class TextHash {
  private readonly lanes = Int32Array.of(2166136261, 16777619, 2654435769, 2246822507)
  private position = 0

  add(text: string): this {
    const { lanes, position } = this
    let [a = 0, b = 0, c = 0, d = 0] = lanes
    for (let i = 0; i < text.length; i++) {
      const unit = text.charCodeAt(i)
      a = Math.imul(a ^ unit, 16777619)
      b = Math.imul(b ^ (unit + position + i), 2246822507)
      c = Math.imul(c ^ (unit * 31), 3266489909)
      d = Math.imul(d ^ (unit ^ ((position + i) << 3)), 668265263)
    }
    lanes[0] = a
    lanes[1] = b
    lanes[2] = c
    lanes[3] = d
    this.position += text.length
    return this
  }

  digits(): string {
    return Array.from(this.lanes, lane => (lane >>> 0).toString(16).padStart(8, '0')).join('')
  }
}

import type { EditorComposition } from '../../model/types'
import { canonicalJson } from './canonicalJson'

/** A content checksum of 32 hexadecimal digits, the same on every device. It guards against nobody. */
export function compositionHash(composition: EditorComposition | null | undefined): string {
  return mixText(canonicalJson(composition ?? null))
}

/** Four 32-bit lanes over the text's UTF-16 units; the first alone is FNV-1a. */
export function mixText(text: string): string {
  let a = 2166136261
  let b = 16777619
  let c = 2654435769
  let d = 2246822507
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i)
    a = Math.imul(a ^ unit, 16777619)
    b = Math.imul(b ^ (unit + i), 2246822507)
    c = Math.imul(c ^ (unit * 31), 3266489909)
    d = Math.imul(d ^ (unit ^ (i << 3)), 668265263)
  }
  return [a, b, c, d].map(hexDigits).join('')
}

function hexDigits(lane: number): string {
  return (lane >>> 0).toString(16).padStart(8, '0')
}

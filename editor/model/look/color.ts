import { clamp, lerp, roundTo } from '../numbers'

/** Red, green and blue within 0..255, alpha within 0..1. */
type Rgba = [r: number, g: number, b: number, a: number]

const OPAQUE = 0.999
const RGB_FORM =
  /^rgba?\(\s*([\d.]+)(?:\s*,\s*|\s+)([\d.]+)(?:\s*,\s*|\s+)([\d.]+)\s*(?:[,/]\s*([\d.]+)(%?)\s*)?\)$/i

/** Reads the hex and rgb forms of CSS. Nothing reads as transparent white, anything else as opaque white. */
export function parseColor(text: string | null | undefined): Rgba {
  const color = text?.trim()
  if (!color) return [255, 255, 255, 0]

  const hex = /^#([\da-f]{3,8})$/i.exec(color)?.[1]
  if (hex) {
    const digits = hex.length < 5 ? hex.replace(/./g, '$&$&') : hex
    const full = digits.length === 6 ? `${digits}ff` : digits
    if (full.length !== 8) return [255, 255, 255, 1]
    const byte = (at: number) => parseInt(full.slice(at, at + 2), 16)
    return [byte(0), byte(2), byte(4), byte(6) / 255]
  }

  const [, r, g, b, alpha, percent] = RGB_FORM.exec(color) ?? []
  if (r === undefined || g === undefined || b === undefined) return [255, 255, 255, 1]
  const read = (part: string) => parseFloat(part) || 0
  const a = alpha === undefined ? 1 : read(alpha) / (percent ? 100 : 1)
  return [read(r), read(g), read(b), clamp(a, 0, 1)]
}

const byteOf = (value: number) => clamp(Math.round(value), 0, 255)

/** Six lower-case digits. */
export function rgbToHex(r: number, g: number, b: number): string {
  return `#${[r, g, b].map(value => byteOf(value).toString(16).padStart(2, '0')).join('')}`
}

export function rgbaToCss([r, g, b, a]: Rgba): string {
  if (a >= OPAQUE) return rgbToHex(r, g, b)
  return `rgba(${byteOf(r)},${byteOf(g)},${byteOf(b)},${roundTo(a, 3)})`
}

export function colorAlpha(color: string | null | undefined): number {
  return color ? parseColor(color)[3] : 1
}

/** Upper-case hex, with alpha digits unless it is opaque. */
export function colorWithAlpha(color: string, alpha: number): string {
  const [r, g, b] = parseColor(color)
  const a = clamp(alpha, 0, 1)
  const alphaDigits =
    a >= OPAQUE
      ? ''
      : byteOf(a * 255)
          .toString(16)
          .padStart(2, '0')
  return (rgbToHex(r, g, b) + alphaDigits).toUpperCase()
}

/** A missing side is the other colour made transparent, so that colours fade in and out as themselves. */
export function mixColor(
  from: string | null | undefined,
  to: string | null | undefined,
  t: number,
): string | null {
  if (from === to || t <= 0) return from ?? null
  if (t >= 1) return to ?? null
  const [r0, g0, b0, a0] = parseColor(from ?? to)
  const [r1, g1, b1, a1] = parseColor(to ?? from)
  const alpha = lerp(from == null ? 0 : a0, to == null ? 0 : a1, t)
  return rgbaToCss([lerp(r0, r1, t), lerp(g0, g1, t), lerp(b0, b1, t), alpha])
}

/** The bytes of "#rgb" or "#rrggbb"; digits that can't be read count as 0. */
export function hexBytes(color: string): [number, number, number] {
  const digits = color.trim().replace('#', '')
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const byte = (at: number) => {
    const pair = full.slice(at, at + 2)
    return /^[\da-f]{2}$/i.test(pair) ? parseInt(pair, 16) : 0
  }
  return [byte(0), byte(2), byte(4)]
}

/** For colours that are always plain hex, such as frame borders. */
export function mixHexColor(from: string, to: string, t: number): string {
  const [r0, g0, b0] = hexBytes(from)
  const [r1, g1, b1] = hexBytes(to)
  return rgbToHex(lerp(r0, r1, t), lerp(g0, g1, t), lerp(b0, b1, t))
}

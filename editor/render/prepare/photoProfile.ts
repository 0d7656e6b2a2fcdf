import { clamp, times } from '../../model/numbers'
import type { PhotoProfile } from '../plan/planOptions'

/** Profiles stand before the picture, after what the camera tells of itself. */
const HEAD_BYTES = 512 * 1024
const STEPS = 256
/** Profiles have a dozen or two. One that claims billions would hold up the page. */
const MOST_TAGS = 100

/** How many numbers the formula of a curve has, by its kind. The others are unknown to cameras and screens. */
const FORMULA_PARTS: Readonly<Record<number, number>> = { 0: 1, 3: 5, 4: 7 }

/** From the colours that all profiles refer to, to the light of ordinary screens. */
const TO_SCREEN = [
  [3.1338561, -1.6168667, -0.4906146],
  [-0.9787684, 1.9161415, 0.033454],
  [0.0719453, -0.2289914, 1.4052427],
] as const

/** A photo's colour profile; undefined without one, and of one that says nothing new. */
export async function photoProfile(file: ArrayBuffer): Promise<PhotoProfile | undefined> {
  const profile = await profileIn(file.slice(0, HEAD_BYTES))
  const tags = profile && tagsOf(profile)
  const light = tags && curveAt(profile, tags.get('rTRC'))
  if (!light) return undefined
  const [red, green, blue] = ['rXYZ', 'gXYZ', 'bXYZ'].map(name => numbersAt(profile, tags.get(name), 8, 3))
  if (!red || !green || !blue) return undefined
  const matrix = TO_SCREEN.map(row =>
    [red, green, blue].map(color => row.reduce((sum, part, i) => sum + part * (color[i] ?? 0), 0)),
  )
  const isOrdinary = matrix.every((row, y) => row.every((part, x) => Math.abs(part - Number(x === y)) < 0.02))
  return isOrdinary ? undefined : { light: times(STEPS, i => light(i / (STEPS - 1))), matrix }
}

/** All profiles have this word at one place. PNG packs them. */
async function profileIn(head: ArrayBuffer): Promise<DataView | null> {
  const text = new TextDecoder('latin1').decode(head)
  const chunk = text.indexOf('iCCP')
  if (chunk >= 4) {
    const packed = head.slice(
      text.indexOf('\0', chunk) + 2,
      chunk + 4 + new DataView(head).getUint32(chunk - 4),
    )
    const unpacked = new Blob([packed]).stream().pipeThrough(new DecompressionStream('deflate'))
    return new DataView(await new Response(unpacked).arrayBuffer())
  }
  const start = text.indexOf('acsp') - 36
  return start >= 0 ? new DataView(head, start) : null
}

/** Where the parts of a profile begin, by their names. */
function tagsOf(profile: DataView): Map<string, number> {
  const name = (at: number) => String.fromCharCode(...times(4, i => profile.getUint8(at + i)))
  const places = times(Math.min(profile.getUint32(128), MOST_TAGS), i => 132 + 12 * i)
  return new Map(places.map(at => [name(at), profile.getUint32(at + 4)]))
}

function numbersAt(profile: DataView, tag: number | undefined, from: number, count: number) {
  return tag === undefined ? undefined : times(count, i => profile.getInt32(tag + from + 4 * i) / 65_536)
}

/** How much light a stored level stands for, both from 0 to 1. The three colours share one curve. */
function curveAt(profile: DataView, tag: number | undefined): ((level: number) => number) | undefined {
  if (tag === undefined) return undefined
  if (profile.getUint8(tag) === 'p'.charCodeAt(0)) {
    const count = FORMULA_PARTS[profile.getUint16(tag + 8)]
    const [gamma = 1, a = 1, b = 0, c = 0, d = 0, e = 0, f = 0] =
      numbersAt(profile, tag, 12, count ?? 0) ?? []
    return count ? level => (level >= d ? (a * level + b) ** gamma + e : c * level + f) : undefined
  }
  const count = profile.getUint32(tag + 8)
  const entry = (i: number) => profile.getUint16(tag + 12 + 2 * i)
  if (count < 2) return level => level ** (count === 0 ? 1 : entry(0) / 256)
  return level => entry(Math.round(clamp(level, 0, 1) * (count - 1))) / 65_535
}

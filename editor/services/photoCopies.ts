import { shallowRef, type ShallowRef } from 'vue'
import { askOnce } from './askOnce'
import { atMostAtOnce } from './atMostAtOnce'
import { inTime } from './inTime'
import { playableUrl } from './mediaAddress'
import type { CopyOrder } from './photoWorker'
import { pictureSize } from './pictureSize'

/** As large as cards and the tiles of clips need it, also on a fine screen. */
export const TILE_PHOTO = 400

/** A photo that is hardly larger than its copy would be needs none. */
const HARDLY_LARGER = 1.25

/** One that takes longer to load may never come, and others wait. */
const PATIENCE_MS = 10_000

const addresses = new Map<string, ShallowRef<string | null>>()
const keyOf = (url: string, longerSide: number) => `${longerSide} ${url}`
const copies = new Set<string>()
/** Whatever was ordered before the last release is not wanted any more. */
let releases = 0

/**
 * Large photos are copied one by one, and small ones need not wait for that. Each size has lines of its own: the stage
 * need not wait for a whole library.
 */
const lines = new Map<number, ReturnType<typeof newLines>>()
const newLines = () => ({ toMeasure: atMostAtOnce(4), toCopy: atMostAtOnce(1) })
function linesOf(longerSide: number) {
  const own = lines.get(longerSide) ?? newLines()
  lines.set(longerSide, own)
  return own
}

/**
 * Where an element finds a photo with about as many pixels along its longer side; null until that is known. A browser
 * stands still for seconds while it paints a photo of 48 megapixels, however small it is shown. What can't be copied
 * keeps its own address: drawings, pictures that move, and what only the element can judge.
 */
export function photoCopy(url: string, longerSide: number): Readonly<ShallowRef<string | null>> {
  const key = keyOf(url, longerSide)
  const known = addresses.get(key)
  if (known) return known
  const address = shallowRef<string | null>(null)
  addresses.set(key, address)
  const before = releases
  const isWanted = () => before === releases
  void addressFor(playableUrl(url), longerSide, isWanted).then(found => (address.value = found))
  return address
}

/** The same if it is known by now; orders nothing. */
export const readyPhotoCopy = (url: string, longerSide: number): string | null =>
  addresses.get(keyOf(url, longerSide))?.value ?? null

async function addressFor(original: string, longerSide: number, isWanted: () => boolean): Promise<string> {
  const { toMeasure, toCopy } = linesOf(longerSide)
  const size = await toMeasure(async () => (isWanted() ? inTime(pictureSize(original), PATIENCE_MS) : null))
  if (!size || Math.max(size.width, size.height) <= HARDLY_LARGER * longerSide) return original
  const order: CopyOrder = { original, size, longerSide }
  const copy = await toCopy(async () => (isWanted() ? makeCopy(order) : null))
  if (!copy || !isWanted()) return original
  const address = URL.createObjectURL(copy)
  copies.add(address)
  return address
}

function makeCopy(order: CopyOrder): Promise<Blob | null> {
  const worker = new Worker(new URL('./photoWorker.ts', import.meta.url), { type: 'module' })
  return askOnce<Blob | null>(worker, order, []).catch(() => null)
}

/** Gives back all copies; call it when nothing shows them any more. */
export function releasePhotoCopies(): void {
  releases++
  for (const copy of copies) URL.revokeObjectURL(copy)
  copies.clear()
  addresses.clear()
}

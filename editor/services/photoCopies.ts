import { shallowRef, type ShallowRef } from 'vue'
import { askOnce } from './askOnce'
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
/** Photos are looked at one by one. Each size has a queue: the stage need not wait for a whole library. */
const queues = new Map<number, Promise<unknown>>()

/**
 * Where an element finds a photo with about as many pixels along its longer side; null until that is known. A browser
 * stands still for seconds while it paints a photo of 48 megapixels, however small it is shown. What can't be copied
 * keeps its own address: drawings, pictures that move, and what only the element can judge.
 */
export function photoCopy(url: string, longerSide: number): Readonly<ShallowRef<string | null>> {
  const key = `${longerSide} ${url}`
  const known = addresses.get(key)
  if (known) return known
  const address = shallowRef<string | null>(null)
  addresses.set(key, address)
  const waiting = queues.get(longerSide) ?? Promise.resolve()
  const finding = waiting.then(() => addressFor(playableUrl(url), longerSide))
  queues.set(longerSide, finding)
  void finding.then(found => (address.value = found))
  return address
}

async function addressFor(original: string, longerSide: number): Promise<string> {
  const size = await inTime(pictureSize(original), PATIENCE_MS)
  if (!size || Math.max(size.width, size.height) <= HARDLY_LARGER * longerSide) return original
  const worker = new Worker(new URL('./photoWorker.ts', import.meta.url), { type: 'module' })
  const order: CopyOrder = { original, size, longerSide }
  const copy = await askOnce<Blob | null>(worker, order, []).catch(() => null)
  return copy ? URL.createObjectURL(copy) : original
}

/** Gives back all copies; call it when nothing shows them any more. */
export function releasePhotoCopies(): void {
  for (const { value } of addresses.values()) if (value?.startsWith('blob:')) URL.revokeObjectURL(value)
  addresses.clear()
}

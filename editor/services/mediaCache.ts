import { mediaCacheBudget, readMediaCachePolicy } from './mediaCachePolicy'
import {
  changeCacheIndex,
  holdFile,
  openCacheStore,
  readCacheIndex,
  withUnusedFile,
  type CacheEntry,
} from './mediaCacheStore'
import { isApiUrl } from './requestHeaders'
import { keyMark, mediaCacheKey, veil, veiledBytes } from './mediaVeil'

/** Fetches a media address with whatever credentials it needs. */
type MediaFetcher = (url: string) => Promise<Response>

/** Media to play: from a file of the cache, or held by the page alone. */
interface Media {
  blob: Blob
  /** Lets go of the cached file, once nothing plays it. */
  release?: () => void
}

/** One fetch, and how many callers share what it brings. */
interface SharedFetch {
  media: Promise<Media | null>
  users: number
}

const quotaFraction = 0.5
const largestFileBytes = 2 * 1024 ** 3

const fetching = new Map<string, SharedFetch>()
/** What to do when an object URL is given back. */
const releases = new Map<string, () => void>()
let hasAskedToPersist = false

/**
 * An object URL of the media at `url`, from the cache where it is there; null when it can't be had.
 * Give it back with `releaseMediaUrl`.
 */
export async function cachedMediaUrl(url: string, fetcher: MediaFetcher): Promise<string | null> {
  const key = cacheKeyOf(url)
  if (!key) return null
  let shared = fetching.get(key)
  if (!shared) {
    const media = mediaOf(key, url, fetcher).finally(() => fetching.delete(key))
    shared = { media, users: 0 }
    fetching.set(key, shared)
  }
  const fetch = shared
  fetch.users += 1
  const media = await fetch.media
  if (!media) return null
  // Each caller gets an address of its own, which it can give back without taking another's.
  const address = URL.createObjectURL(media.blob)
  releases.set(address, () => {
    fetch.users -= 1
    if (fetch.users === 0) media.release?.()
  })
  return address
}

export function releaseMediaUrl(url: string): void {
  if (!url.startsWith('blob:')) return
  URL.revokeObjectURL(url)
  releases.get(url)?.()
  releases.delete(url)
  if (Object.values(readCacheIndex()).some(entry => entry.d)) void evictMediaCache(Infinity)
}

/** Without the query: signed ones differ each time. Other hosts are named, since their paths may be alike. */
function cacheKeyOf(url: string): string | null {
  if (!url || url.startsWith('blob:') || url.startsWith('data:')) return null
  try {
    const { origin, pathname } = new URL(url, globalThis.location?.href)
    return isApiUrl(url) ? pathname : origin + pathname
  } catch {
    return url.split('?')[0] ?? null
  }
}

async function mediaOf(key: string, url: string, fetcher: MediaFetcher): Promise<Media | null> {
  const store = await openCacheStore()
  const cached = store && (await readCached(store, key))
  if (cached) return cached

  const answer = await fetchMedia(url, fetcher)
  if (!answer) return null
  const length = Number(answer.headers.get('content-length') ?? 0)
  const isKept = store && answer.body && readMediaCachePolicy().mode !== 'off' && length <= largestFileBytes
  if (!isKept) return wholeAnswer(answer)

  const file = await fileNameOf(key)
  try {
    const written = await withUnusedFile(file, () => writeCached(store, key, file, answer))
    // Without the file, another window is fetching it too or still plays an earlier copy.
    if (!written) return await wholeAnswer(answer)
    void keepStorage()
    void evictToBudget().catch(() => undefined)
    return { blob: written.blob, release: await written.hold }
  } catch {
    const again = await fetchMedia(url, fetcher)
    return again && wholeAnswer(again)
  }
}

async function fetchMedia(url: string, fetcher: MediaFetcher): Promise<Response | null> {
  try {
    const answer = await fetcher(url)
    return answer.ok ? answer : null
  } catch {
    return null
  }
}

async function wholeAnswer(answer: Response): Promise<Media | null> {
  try {
    return { blob: new Blob([await answer.blob()], { type: typeOf(answer) }) }
  } catch {
    return null
  }
}

const typeOf = (answer: Response) => answer.headers.get('content-type') || 'application/octet-stream'

async function fileNameOf(key: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(key))
  return Array.from(new Uint8Array(digest), byte => byte.toString(16).padStart(2, '0')).join('')
}

async function readCached(store: FileSystemDirectoryHandle, key: string): Promise<Media | null> {
  const entry = readCacheIndex()[key]
  if (!entry || entry.d) return null
  const release = await holdFile(entry.n)
  try {
    const blob = await unveiledFile(store, entry)
    changeCacheIndex(index => {
      const current = index[key]
      if (current) current.u = Date.now()
    })
    return { blob, release }
  } catch {
    release()
    changeCacheIndex(index => void delete index[key])
    return null
  }
}

/** Streams an answer into its file. Call it only while the file is unused. */
async function writeCached(store: FileSystemDirectoryHandle, key: string, name: string, answer: Response) {
  const veilKey = mediaCacheKey()
  let offset = 0
  const veiling = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, out) {
      out.enqueue(veil(piece, veilKey, offset))
      offset += piece.length
    },
  })
  const handle = await store.getFileHandle(name, { create: true })
  await answer.body?.pipeThrough(veiling).pipeTo(await handle.createWritable())
  const entry: CacheEntry = {
    n: name,
    s: offset,
    t: typeOf(answer),
    u: Date.now(),
    o: 1,
    k: keyMark(veilKey),
  }
  changeCacheIndex(index => (index[key] = entry))
  // Asked for now and granted when this exclusive use ends, so that nobody comes in between.
  return { blob: await unveiledFile(store, entry), hold: holdFile(name) }
}

async function unveiledFile(store: FileSystemDirectoryHandle, entry: CacheEntry): Promise<Blob> {
  const key = mediaCacheKey()
  if (entry.o && entry.k !== keyMark(key)) throw new Error(`Cached with another key: ${entry.n}`)
  const file = await (await store.getFileHandle(entry.n)).getFile()
  if (file.size !== entry.s)
    throw new Error(`Cached file of ${file.size} bytes, expected ${entry.s}: ${entry.n}`)
  if (!entry.o) return new Blob([file], { type: entry.t })
  const head = new Uint8Array(await file.slice(0, veiledBytes).arrayBuffer())
  return new Blob([veil(head, key) as Uint8Array<ArrayBuffer>, file.slice(veiledBytes)], { type: entry.t })
}

// ---- Keeping within bounds ----

/** Asks once that the platform keep the page's storage when the disk runs low. */
async function keepStorage(): Promise<void> {
  if (hasAskedToPersist) return
  hasAskedToPersist = true
  try {
    if (!(await navigator.storage.persisted())) await navigator.storage.persist()
  } catch {
    // the cache may then be dropped, which costs a download
  }
}

async function evictToBudget(): Promise<void> {
  const { quota = 0 } = await navigator.storage.estimate().catch((): StorageEstimate => ({}))
  await evictMediaCache(mediaCacheBudget(readMediaCachePolicy(), quota, quotaFraction))
}

/** Removes the files used longest ago until the rest fits. What plays somewhere stays until a later call. */
export async function evictMediaCache(budget: number): Promise<void> {
  const entries = Object.entries(readCacheIndex())
  const oldestFirst = entries.sort(([, a], [, b]) => (b.d ?? 0) - (a.d ?? 0) || a.u - b.u)
  let total = entries.reduce((sum, [, entry]) => sum + entry.s, 0)
  for (const [key, entry] of oldestFirst) {
    if (total <= budget && !entry.d) return
    if (await removeCached(key, entry)) total -= entry.s
  }
}

/** False when the file is in use. */
async function removeCached(key: string, entry: CacheEntry): Promise<boolean> {
  const store = await openCacheStore()
  if (!store) return false
  const removed = await withUnusedFile(entry.n, async () => {
    await store.removeEntry(entry.n).catch(() => undefined)
    changeCacheIndex(index => void delete index[key])
    return true
  })
  return removed ?? false
}

/** Empties the cache. Files that still play are served no more, and removed as soon as they can be. */
export async function clearMediaCache(): Promise<void> {
  changeCacheIndex(index => {
    for (const entry of Object.values(index)) entry.d = 1
  })
  await evictMediaCache(Infinity)
}

export function mediaCacheUsage(): Promise<{ bytes: number; files: number }> {
  const entries = Object.values(readCacheIndex())
  return Promise.resolve({ bytes: entries.reduce((sum, entry) => sum + entry.s, 0), files: entries.length })
}

/** Call it after the person changed the policy. */
export async function applyMediaCachePolicy(): Promise<void> {
  if (readMediaCachePolicy().mode === 'off') await clearMediaCache()
  else await evictToBudget().catch(() => undefined)
}

import { fieldsOf } from './fieldsOf'
import { withLockOrSkip } from './project/pageLocks'
import { pageStorage, storedJson } from './storage'

/** The cache's files in the page's private file system, and the index that says what they hold. */

export interface CacheEntry {
  /** The file's name. */
  n: string
  /** Its size in bytes. */
  s: number
  /** Its content type. */
  t: string
  /** When it was last used. */
  u: number
  /** 1 when its head is veiled. */
  o: 1
  /** Mark of the key that veils it. */
  k: number
  /** 1 when it is to be removed as soon as nothing plays it. */
  d?: 1
}

type CacheIndex = Record<string, CacheEntry>

const indexKey = 'tovu-media-cache-index-v1'
let opening: Promise<FileSystemDirectoryHandle | null> | null = null

/** Null when the platform refuses; the page then runs without a cache. */
export function openCacheStore(): Promise<FileSystemDirectoryHandle | null> {
  opening ??= (async () => {
    try {
      const root = await navigator.storage.getDirectory()
      return await root.getDirectoryHandle('tovu-media-cache', { create: true })
    } catch {
      return null
    }
  })()
  return opening
}

export function readCacheIndex(): CacheIndex {
  return fieldsOf(storedJson(pageStorage, indexKey)) as CacheIndex
}

/** Every window writes the same index, so it is read afresh for each change. */
export function changeCacheIndex(change: (index: CacheIndex) => void): void {
  const index = readCacheIndex()
  change(index)
  // A full local storage costs a later download at most.
  pageStorage.set(indexKey, Object.keys(index).length ? JSON.stringify(index) : '')
}

// A file that is removed or replaced takes its object URLs with it, in every window. So a window holds a shared
// lock on each file that it plays, and only who gets the exclusive one may touch the file.

const lockName = (file: string) => `tovu-media-cache/${file}`

/** Protects a file from now on; the answer lets go of it. */
export function holdFile(file: string): Promise<() => void> {
  const locks = (navigator as Partial<Navigator>).locks
  if (!locks) return Promise.resolve(() => undefined)
  return new Promise(resolve => {
    void locks.request(
      lockName(file),
      { mode: 'shared' },
      () => new Promise<void>(release => resolve(release)),
    )
  })
}

/** Runs `work` only when no window uses the file; null otherwise. */
export const withUnusedFile = <T>(file: string, work: () => Promise<T>) =>
  withLockOrSkip(lockName(file), work)

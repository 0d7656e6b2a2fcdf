/*
 * Keeps media on disk until it is released, as `<uuid>/<name>` below the stash folder, and answers
 * the page's calls about it. Stashing checks the free space, writes under a `.part` name, moves
 * the file to its final name and only then asks LocalMedia for a grant. The relative path it
 * returns is the handle for later: release and regrant resolve it through the same check, and list
 * builds the same handles from the disk.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { DurabilityCalls, StashEntry, StashResult } from '../bridge/durability'
import type { LocalMediaFile } from '../bridge/localMedia'
import { moveFile } from '../media/moveFile'
import type { IncomingBytes } from '../platform/types'
import { fieldsOf, messageOf, textOr, type Answers } from './calls'
import { freeBytesOf } from './dataFolder'
import type { LocalMedia } from './localMedia'

/** Free space that a stash must leave on the disk. */
export const headroomBytes = 500 * 1024 * 1024

/** Media that the cloud does not have yet, each file in a folder of its own. */
export class MediaStash {
  readonly #folder: string
  readonly #media: LocalMedia
  readonly #freeBytes: (folder: string) => Promise<number>

  constructor(media: LocalMedia, freeBytes = freeBytesOf) {
    this.#folder = media.stashDir
    this.#media = media
    this.#freeBytes = freeBytes
  }

  async stash(data: IncomingBytes, name: string): Promise<StashResult> {
    const neededBytes = data.size
    // LocalMedia uses this folder's name as the id of the grant, so the file gets the same id
    // again when it is regranted later.
    const own = join(this.#folder, randomUUID())
    try {
      await mkdir(own, { recursive: true })
      // When the free space can't be read, the write is tried anyway; a full disk then shows as
      // ENOSPC below.
      const freeBytes = await this.#freeBytes(this.#folder).catch(() => Infinity)
      // A file of 100 MiB needs 600 MiB free.
      if (freeBytes < neededBytes + headroomBytes) {
        await rm(own, { recursive: true, force: true })
        return { ok: false, reason: 'disk-full', freeBytes, neededBytes }
      }
      const path = join(own, nameInStash(name, 'media'))
      // The `.part` name marks a file as unfinished, and list skips it. Flushing puts the bytes on
      // the disk before the file gets its final name.
      await pipeline(data, createWriteStream(`${path}.part`, { flush: true }))
      await moveFile(`${path}.part`, path)
      const file = await this.#media.grantShellFile(path)
      // Throwing leads to the cleanup below, so no file stays behind that the page has no handle
      // for.
      if (!file) throw new Error('could not grant the stashed file')
      return { ok: true, file, relPath: `${basename(own)}/${basename(path)}` }
    } catch (error) {
      // A failed cleanup is swallowed, so the first error is the one reported.
      await rm(own, { recursive: true, force: true }).catch(() => {})
      // Space can still run out while writing, for instance when other programs write too.
      const full = (error as NodeJS.ErrnoException).code === 'ENOSPC'
      if (full) return { ok: false, reason: 'disk-full', freeBytes: 0, neededBytes }
      return { ok: false, reason: 'write-failed', message: messageOf(error) }
    }
  }

  /** Removes a stashed file with its folder. */
  async release(relPath: string): Promise<boolean> {
    const path = this.#pathOf(relPath)
    // Releasing the same file twice gives false the second time.
    if (!path || !(await stat(path).catch(() => null))) return false
    // The whole folder goes, as it was made for this one file.
    return rm(dirname(path), { recursive: true }).then(
      () => true,
      () => false,
    )
  }

  async list(): Promise<StashEntry[]> {
    const entries: StashEntry[] = []
    // A stash folder that does not exist yet lists as empty, and an entry that can't be read as a
    // folder adds nothing.
    for (const folder of await readdir(this.#folder).catch(() => [])) {
      for (const name of await readdir(join(this.#folder, folder)).catch(() => [])) {
        const file = name.endsWith('.part')
          ? null
          : await stat(join(this.#folder, folder, name)).catch(() => null)
        // A file that vanished since its folder was read is left out.
        if (file) entries.push({ relPath: `${folder}/${name}`, bytes: file.size, mtimeMs: file.mtimeMs })
      }
    }
    return entries
  }

  async regrant(relPath: string): Promise<LocalMediaFile | null> {
    const path = this.#pathOf(relPath)
    return path === null ? null : this.#media.grantShellFile(path)
  }

  /** Only a file directly in a folder of the stash has a path here. */
  #pathOf(relPath: string): string | null {
    // Resolving folds any `..` first, so the check sees where the path really leads.
    // `<uuid>/film.mp4` has two parts and passes; `film.mp4`, `a/b/c` and `../x` give null.
    const path = resolve(this.#folder, relPath)
    const inside = path.startsWith(this.#folder + sep) ? path.slice(this.#folder.length + 1) : ''
    return inside.split(sep).length === 2 ? path : null
  }
}

/** Of a path that may be another system's, only a name. */
export const nameInStash = (given: string, unnamed: string) =>
  basename(given).replace(/[/\\]/g, '_') || unnamed

type StashCalls = Pick<
  DurabilityCalls,
  'tovu:stash-media' | 'tovu:release-stash' | 'tovu:stash-list' | 'tovu:regrant-stash'
>

export const stashAnswers = (stash: MediaStash): Answers<StashCalls> => ({
  'tovu:stash-media': (_from, media) => {
    const { data, name } = fieldsOf(media)
    if (!isIncoming(data)) return { ok: false, reason: 'write-failed', message: 'no bytes' }
    return stash.stash(data, textOr(name, 'media'))
  },
  'tovu:release-stash': (_from, relPath) => stash.release(textOr(relPath, '')),
  'tovu:stash-list': () => stash.list(),
  'tovu:regrant-stash': (_from, relPaths) =>
    Array.isArray(relPaths) ? Promise.all(relPaths.map(path => stash.regrant(textOr(path, '')))) : [],
})

/**
 * Both are needed: the stream to write from, and its size to check the space before writing.
 */
const isIncoming = (data: unknown): data is IncomingBytes =>
  data instanceof Readable && typeof (data as IncomingBytes).size === 'number'

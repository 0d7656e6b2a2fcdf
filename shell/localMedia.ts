import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { basename, dirname, extname, join, relative, resolve, sep } from 'node:path'
import type { LocalMediaFile } from '../bridge/localMedia'
import { isBrokenOff } from '../media/brokenOff'
import { extensionsFor, mimeTypeByName } from '../media/formats'
import type { KeyValueStore } from './keyValueStore'
import { isInside, isOffLimits } from './mediaPlaces'

export const grantsKey = 'tovu-local-grants'
export const pickedFoldersKey = 'tovu-picked-dirs'
export const personKey = 'tovu-local-media-person'
/** Followed by a person who signed out: what they had chosen. */
export const setAsidePrefix = 'tovu-local-media-of:'
export const mediaScheme = 'tovu-local://'

const mostGrants = 2000
const droppable = new Set(extensionsFor('offered').map(extension => `.${extension}`))
const uuid = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

/**
 * Lets pages use files of this device without learning where they lie: each file gets an unguessable id, its
 * grant. Grants outlive the application and end all at once, at sign-out. The same person gets theirs back.
 */
export class LocalMedia {
  readonly stashDir: string
  readonly rendersDir: string
  readonly #store: KeyValueStore
  /** Oldest first. */
  readonly #paths = new Map<string, string>()
  readonly #ids = new Map<string, string>()
  /** Folders the person chose files from, least recently used first. */
  readonly #folders = new Set<string>()
  #person: string

  constructor(dataDir: string, store: KeyValueStore) {
    this.stashDir = join(dataDir, 'media-stash')
    this.rendersDir = join(dataDir, 'renders')
    this.#store = store
    this.#person = store.get(personKey) ?? ''
    this.#adopt(listIn(store.get(pickedFoldersKey)), listIn(store.get(grantsKey)))
  }

  /** Who works here, as the page names them; also while their session has ended. Empty when nobody is signed in. */
  get person(): string {
    return this.#person
  }

  /** Accepts an id from a `tovu-local://` address. */
  pathForGrant(id: string): string | null {
    return this.#paths.get(id) ?? null
  }

  /** The granted file that a `tovu-local://` address names. */
  pathForUrl(url: string): string | null {
    return this.pathForGrant(url.slice(mediaScheme.length).replace(/[/?#].*$/, ''))
  }

  isGranted(path: string): boolean {
    return this.#ids.has(path)
  }

  get lastFolder(): string | undefined {
    return [...this.#folders].at(-1)
  }

  /** Files chosen in a dialog; those that are none are left out. */
  async grantChosen(paths: readonly string[]): Promise<LocalMediaFile[]> {
    const files: LocalMediaFile[] = []
    for (const path of paths) {
      const file = await this.#grantFrom(resolve(path))
      if (file) files.push(file)
    }
    this.#save()
    return files
  }

  /** Files dropped on a window or named by path: null for each that may not be used. */
  async grantDropped(paths: readonly string[]): Promise<(LocalMediaFile | null)[]> {
    const files: (LocalMediaFile | null)[] = []
    for (const named of paths.slice(0, 200)) {
      const path = resolve(named)
      const allowed = named !== '' && !isOffLimits(path) && droppable.has(extname(path).toLowerCase())
      files.push(allowed ? await this.#grantFrom(path) : null)
    }
    this.#save()
    return files
  }

  /** Files that a saved project remembers, if they lie in a folder the person once chose from. */
  async regrant(paths: readonly unknown[]): Promise<(LocalMediaFile | null)[]> {
    const files: (LocalMediaFile | null)[] = []
    for (const path of paths.slice(0, 500)) {
      const known = typeof path === 'string' && this.#isInPickedFolder(path)
      files.push(known ? await this.#grant(path) : null)
    }
    this.#save()
    return files
  }

  /** A file that the shell itself wrote: a render, or stashed media. */
  async grantShellFile(path: string): Promise<LocalMediaFile | null> {
    if (!this.#isOwn(path)) return null
    const file = await this.#grant(path)
    this.#save()
    return file
  }

  /** Nobody else may use what this person chose, until they sign in again. Without a name it never comes back. */
  revokeAll(person = ''): void {
    if (person && this.#person && person !== this.#person) return // they had left before, and this is another's
    if (person && this.#paths.size > 0) {
      this.#store.set(setAsidePrefix + person, JSON.stringify([[...this.#folders], [...this.#paths]]))
    }
    this.#paths.clear()
    this.#ids.clear()
    this.#folders.clear()
    this.#store.set(grantsKey, '')
    this.#store.set(pickedFoldersKey, '')
    this.#setPerson('')
  }

  /**
   * Projects know their media by the old ids, so these are good again. Whoever was here before them, and has not
   * signed out, leaves. `earlierName` is what earlier versions called the person.
   */
  giveBack(person: string, earlierName = ''): void {
    if (!person) return
    if (person !== this.#person) {
      if (this.#person) this.revokeAll(this.#person)
      this.#setPerson(person)
    }
    for (const name of [person, earlierName]) {
      const [folders, grants] = listIn(this.#store.get(setAsidePrefix + name))
      if (!grants) continue
      this.#adopt(listOf(folders), listOf(grants))
      this.#store.set(setAsidePrefix + name, '')
      this.#save()
    }
  }

  #setPerson(person: string) {
    this.#person = person
    this.#store.set(personKey, person)
  }

  /** Takes stored folders and grants, as far as they are sound. */
  #adopt(folders: unknown[], grants: unknown[]) {
    for (const folder of folders) if (typeof folder === 'string') this.#folders.add(folder)
    for (const pair of grants.slice(-mostGrants)) {
      const [id, path] = listOf(pair)
      if (typeof id === 'string' && typeof path === 'string' && this.#mayKeep(path)) this.#remember(id, path)
    }
  }

  async #grantFrom(path: string): Promise<LocalMediaFile | null> {
    const file = await this.#grant(path)
    if (!file) return null
    this.#folders.delete(dirname(path))
    this.#folders.add(dirname(path))
    return (await isBrokenOff(path)) ? { ...file, isBrokenOff: true } : file
  }

  async #grant(path: string): Promise<LocalMediaFile | null> {
    const found = await stat(path).catch(() => null)
    if (!found?.isFile()) return null
    const id = this.#ids.get(path) ?? this.#newId(path)
    this.#remember(id, path)
    return {
      id,
      name: basename(path),
      sizeBytes: found.size,
      mimeType: mimeTypeByName(path),
      url: mediaScheme + id,
    }
  }

  /** Stashed media keeps one id for good, the name of its folder: records of owed uploads refer to it. */
  #newId(path: string): string {
    const [folder = '', name, ...deeper] = relative(this.stashDir, path).split(sep)
    return uuid.test(folder) && name && deeper.length === 0 ? folder : randomUUID()
  }

  #remember(id: string, path: string) {
    this.#paths.set(id, path)
    this.#ids.set(path, id)
    for (const [oldestId, oldestPath] of this.#paths) {
      if (this.#paths.size <= mostGrants) return
      this.#paths.delete(oldestId)
      this.#ids.delete(oldestPath)
    }
  }

  #mayKeep(path: string) {
    return this.#isInPickedFolder(path) || this.#isOwn(path)
  }

  #isInPickedFolder(path: string) {
    return [...this.#folders].some(folder => isInside(path, folder))
  }

  #isOwn(path: string) {
    return isInside(path, this.rendersDir) || isInside(path, this.stashDir)
  }

  #save() {
    this.#store.set(grantsKey, JSON.stringify([...this.#paths]))
    this.#store.set(pickedFoldersKey, JSON.stringify([...this.#folders]))
  }
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function listIn(json: string | undefined): unknown[] {
  try {
    return listOf(JSON.parse(json ?? '[]'))
  } catch {
    return []
  }
}

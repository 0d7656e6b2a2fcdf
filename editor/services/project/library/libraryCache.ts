import { editorStorage, storedJson } from '../../storage'
import { libraryItemKey, type LibraryEntry } from './libraryEntry'

interface FolderListing {
  entries: LibraryEntry[]
  /** When it was listed, in ms. */
  at: number
}

interface CacheContent {
  v: 1
  /** The library's root folder of each workspace. */
  roots: Record<string, string>
  /** By "<workspace>:<folder>". */
  folders: Record<string, FolderListing>
}

const storageKey = 'tovu-mallo-library-cache'
const keptFolders = 60
const writeDelayMs = 400

/** What folders held when they were last listed, so that they show at once and without a connection. */
export class LibraryCache {
  private content: CacheContent | null = null
  private isStored = false
  private timer: ReturnType<typeof setTimeout> | undefined

  rootOf(orgId: string): string | null {
    return this.read().roots[orgId] ?? null
  }

  rememberRoot(orgId: string, folderId: string): void {
    this.read().roots[orgId] = folderId
    this.saveSoon()
  }

  listing(orgId: string, folderId: string): LibraryEntry[] | null {
    return this.read().folders[`${orgId}:${folderId}`]?.entries ?? null
  }

  /** The folder that an entry was last listed in. */
  folderWith(orgId: string, entry: LibraryEntry): string | undefined {
    const key = libraryItemKey(entry)
    const ofWorkspace = `${orgId}:`
    return Object.entries(this.read().folders)
      .filter(([place]) => place.startsWith(ofWorkspace))
      .find(([, { entries }]) => entries.some(listed => libraryItemKey(listed) === key))?.[0]
      .slice(ofWorkspace.length)
  }

  remember(orgId: string, folderId: string, entries: LibraryEntry[]): void {
    this.read().folders[`${orgId}:${folderId}`] = { entries, at: Date.now() }
    this.saveSoon()
  }

  forget(orgId: string, folderId: string): void {
    delete this.read().folders[`${orgId}:${folderId}`]
    this.saveSoon()
  }

  forgetRoot(orgId: string): void {
    const root = this.rootOf(orgId)
    delete this.read().roots[orgId]
    if (root) this.forget(orgId, root)
  }

  private read(): CacheContent {
    const hasStored = Boolean(editorStorage().get(storageKey))
    if (this.isStored && !hasStored) this.content = null // its person deleted their account
    this.isStored = hasStored
    this.content ??= storedContent() ?? { v: 1, roots: {}, folders: {} }
    return this.content
  }

  private saveSoon(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.save(), writeDelayMs)
  }

  private save(): void {
    const content = this.read()
    const newest = Object.entries(content.folders).sort(([, a], [, b]) => b.at - a.at)
    content.folders = Object.fromEntries(newest.slice(0, keptFolders))
    try {
      editorStorage().set(storageKey, JSON.stringify(content))
    } catch {
      // folders are listed anew at the next start
    }
  }
}

function storedContent(): CacheContent | null {
  const stored = storedJson(editorStorage(), storageKey) as Partial<CacheContent> | null
  return stored?.v === 1 && stored.folders
    ? { v: 1, roots: stored.roots ?? {}, folders: stored.folders }
    : null
}

import { editorStorage, storedJson } from '../../storage'
import { placeKey } from '../keptKeys'
import { libraryItemKey, type LibraryEntry } from './libraryEntry'

interface FolderListing {
  entries: LibraryEntry[]
  /** When it was listed, in ms. */
  at: number
}

interface CacheContent {
  v: 2
  /** The library's root folder of each place: a workspace, as one person sees it. */
  roots: Record<string, string>
  /** By "<place>:<folder>". */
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

  rootOf(place: string): string | null {
    return this.read().roots[place] ?? null
  }

  rememberRoot(place: string, folderId: string): void {
    this.read().roots[place] = folderId
    this.saveSoon()
  }

  listing(place: string, folderId: string): LibraryEntry[] | null {
    return this.read().folders[`${place}:${folderId}`]?.entries ?? null
  }

  /** The folder that an entry was last listed in. */
  folderWith(place: string, entry: LibraryEntry): string | undefined {
    const key = libraryItemKey(entry)
    const ofPlace = `${place}:`
    return Object.entries(this.read().folders)
      .filter(([listed]) => listed.startsWith(ofPlace))
      .find(([, { entries }]) => entries.some(listed => libraryItemKey(listed) === key))?.[0]
      .slice(ofPlace.length)
  }

  remember(place: string, folderId: string, entries: LibraryEntry[]): void {
    this.read().folders[`${place}:${folderId}`] = { entries, at: Date.now() }
    this.saveSoon()
  }

  forget(place: string, folderId: string): void {
    delete this.read().folders[`${place}:${folderId}`]
    this.saveSoon()
  }

  forgetRoot(place: string): void {
    const root = this.rootOf(place)
    delete this.read().roots[place]
    if (root) this.forget(place, root)
  }

  private read(): CacheContent {
    const hasStored = Boolean(editorStorage().get(storageKey))
    if (this.isStored && !hasStored) this.content = null // its person deleted their account
    this.isStored = hasStored
    this.content ??= storedContent() ?? { v: 2, roots: {}, folders: {} }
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
  const stored = storedJson(editorStorage(), storageKey) as (Partial<CacheContent> & { v: unknown }) | null
  if (!stored?.folders) return null
  const { roots = {}, folders } = stored
  if (stored.v === 2) return { v: 2, roots, folders }
  return stored.v === 1 ? { v: 2, roots: ofSignedIn(roots), folders: ofSignedIn(folders) } : null
}

/** Earlier versions knew only workspaces. Whoever was signed in then still is. */
function ofSignedIn<T>(byWorkspace: Record<string, T>): Record<string, T> {
  const entries = Object.entries(byWorkspace)
  return Object.fromEntries(entries.map(([key, value]) => [key.replace(/^[^:]+/, placeKey), value]))
}

import { shallowRef, watch } from 'vue'
import { localMediaUrl } from '../model/media'
import type { CompositionStore } from '../model/store'
import type { EditorClip, MediaItem, ShelfItem } from '../model/types'
import type { LibraryItem } from '../panels/library/libraryItems'
import { isPlaceholderLocalId } from '../services/project/journal/stash'

export type MediaShelf = ReturnType<typeof createMediaShelf>

/** All media that was ever added to the project. Whatever changes is saved with it. */
export function createMediaShelf(comp: CompositionStore) {
  const items = shallowRef<readonly LibraryItem[]>([])
  const holds = (id: string) => items.value.some(item => item.orgFileId === id)

  function set(next: readonly LibraryItem[]): void {
    items.value = next
    comp.setShelf([...next])
  }

  function add({ hasAudio, ...item }: MediaItem | LibraryItem): void {
    if (holds(item.orgFileId)) return
    set([...items.value, { ...item, ...(hasAudio === false && { hasAudio }) }])
  }

  /** What was taken off the shelf, as it was. */
  const removed = new Map<string, LibraryItem>()
  /** Clips that undo brings back, or that were copied in another project, bring their files. */
  watch(
    () => comp.composition.clips.map(({ id }) => id),
    (_, before) => {
      const known = new Set(before)
      for (const clip of comp.composition.clips) {
        const item = !known.has(clip.id) && !clip.voiceCleanup && fileOf(clip)
        if (item) add(removed.get(item.orgFileId) ?? item)
      }
    },
  )

  return {
    items,
    holds,
    set,
    /** The item as it is on the shelf, with its address. */
    knownItem: <Item extends ShelfItem>(item: Item) =>
      items.value.find(({ orgFileId }) => orgFileId === item.orgFileId) ?? item,
    /** Does nothing when the file is there already. */
    add,
    remove(id: string): void {
      const item = items.value.find(({ orgFileId }) => orgFileId === id)
      if (item) removed.set(id, item)
      set(items.value.filter(other => other !== item))
    },
    /** Facts that are not saved, so that noting them is no change of the project. */
    note(id: string, facts: Pick<LibraryItem, 'missing' | 'sizeBytes'>): void {
      items.value = items.value.map(item => (item.orgFileId === id ? { ...item, ...facts } : item))
    },
    noteSizes(sizes: ReadonlyMap<string, number>): void {
      items.value = items.value.map(item => {
        const sizeBytes = sizes.get(item.orgFileId)
        return sizeBytes === undefined ? item : { ...item, sizeBytes }
      })
    },
    /** For a file that was added before it was measured; its id may have changed since. */
    setLength(srcUrl: string, durationMs: number): void {
      const isIt = (item: LibraryItem) => item.srcUrl === srcUrl
      if (items.value.some(isIt)) set(items.value.map(item => (isIt(item) ? { ...item, durationMs } : item)))
    },
    /** The file has another id from now on. */
    swapId(from: string, to: string): void {
      if (!holds(from)) return
      const others = items.value.filter(item => item.orgFileId !== to)
      set(others.map(item => (item.orgFileId === from ? { ...item, orgFileId: to } : item)))
    },
  }
}

/** The shelf of a project that was just loaded: what was saved, and what only its clips know. */
export function shelfOfLoaded(comp: CompositionStore): LibraryItem[] {
  const { shelf = [], clips } = comp.composition
  const found = new Map<string, LibraryItem>()
  for (const item of shelf) {
    const isLost = !item.srcUrl && isPlaceholderLocalId(item.orgFileId)
    if (item.orgFileId && !isLost && !found.has(item.orgFileId)) found.set(item.orgFileId, { ...item })
  }
  for (const clip of clips) {
    const item = fileOf(clip)
    if (item && !found.has(item.orgFileId)) found.set(item.orgFileId, item)
  }
  return [...found.values()]
}

/** What a clip knows of its file; null for music, which has a list of its own. */
function fileOf({ orgFileId, srcUrl, mimeType, srcDurationMs, label }: EditorClip): LibraryItem | null {
  if (!orgFileId || orgFileId.startsWith('music:')) return null
  return {
    orgFileId,
    srcUrl: srcUrl ?? localMediaUrl(orgFileId) ?? undefined,
    mimeType,
    durationMs: srcDurationMs,
    label,
  }
}

/** The shelf item as the store takes it for a clip. */
export function mediaOf({ srcUrl = '', mimeType = '', ...item }: ShelfItem): MediaItem {
  return { ...item, srcUrl, mimeType }
}

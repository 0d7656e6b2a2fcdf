import { shallowRef, watch } from 'vue'
import type { LibraryEntry } from '../services/project/library/libraryEntry'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

/**
 * The entries that the screen shows; null while there are none to show yet. After a change the library lists the
 * folder anew, from nothing; until it has answered, the tiles on screen stay.
 */
export function useListing({ entries, loading, currentFolderId }: ProjectLibrary) {
  const listing = shallowRef<readonly LibraryEntry[] | null>(null)
  let taken: { entries: readonly LibraryEntry[]; folderId: string | null } | null = null

  watch(
    [entries, loading, currentFolderId],
    () => {
      const folderId = currentFolderId.value
      const isNavigation = taken?.folderId !== folderId
      if (isNavigation) listing.value = null
      // Right after a navigation the library still holds the entries of the folder that was left.
      if (loading.value || (isNavigation && entries.value === taken?.entries)) return
      taken = { entries: entries.value, folderId }
      listing.value = entries.value
    },
    { immediate: true },
  )
  return listing
}

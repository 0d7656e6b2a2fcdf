import { computed, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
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

const tilesPerFrame = 60

/** The part of a long listing that is drawn already: the first tiles come at once, the others frame by frame. */
export function useDrawnEntries(
  listing: Readonly<Ref<readonly LibraryEntry[] | null>>,
  view: Window = window,
) {
  const count = ref(tilesPerFrame)
  let frame = 0

  function drawMore() {
    if (count.value >= (listing.value?.length ?? 0)) return
    frame = view.requestAnimationFrame(() => {
      count.value += tilesPerFrame
      drawMore()
    })
  }
  watch(
    listing,
    entries => {
      view.cancelAnimationFrame(frame)
      if (!entries) count.value = tilesPerFrame
      drawMore()
    },
    { immediate: true },
  )
  onScopeDispose(() => view.cancelAnimationFrame(frame))
  return computed(() => listing.value?.slice(0, count.value) ?? [])
}

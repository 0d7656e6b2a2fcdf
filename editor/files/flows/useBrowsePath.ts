import { computed, ref } from 'vue'
import type { FileManagerState } from '../browsing/useFileManagerState'

/** For hosts that list one folder at a time: they are told where the person wants to go. */
export interface BrowseHandlers {
  browseHandler?: (folderName: string) => void
  browseBackHandler?: () => void
  browseNavigateHandler?: (path: string[]) => void
  browseRefreshHandler?: () => unknown
}

/** Moves through the folders: those of the listing or, with handlers, those that the host lists on the way. */
export function useBrowsePath(handlers: BrowseHandlers, state: FileManagerState, clearSelection: () => void) {
  const browsePath = ref<string[]>([])
  const isBrowsing = computed(() => handlers.browseHandler !== undefined)
  const shownPath = computed(() => (isBrowsing.value ? browsePath.value : state.currentPath.value))

  return {
    isBrowsing,
    shownPath,
    breadcrumbs: computed(() =>
      shownPath.value.map((text, index) => ({ text, path: shownPath.value.slice(0, index + 1) })),
    ),
    setBrowsePath: (path: readonly string[]) => void (browsePath.value = [...path]),

    openFolder(name: string): void {
      clearSelection()
      if (!handlers.browseHandler) return state.navigateInto(name)
      browsePath.value = [...browsePath.value, name]
      handlers.browseHandler(name)
    },
    goTo(path: string[]): void {
      if (!handlers.browseNavigateHandler) return state.navigateTo(path)
      browsePath.value = [...path]
      handlers.browseNavigateHandler(path)
    },
    goBack(): void {
      if (handlers.browseBackHandler) {
        browsePath.value = browsePath.value.slice(0, -1)
        handlers.browseBackHandler()
      } else if (state.currentPath.value.length > 0) state.navigateTo(state.currentPath.value.slice(0, -1))
    },
  }
}

/*
 * Moves the selected tiles into the folder tile they are dropped on. `dragstart` records the
 * entries in `dragged`, `dragover` and `dragleave` keep `dropKey` on the folder under the pointer,
 * and `drop` has the library move them. Both variables are cleared by `end`, after a drop as well
 * as after a cancelled drag.
 */
import { ref } from 'vue'
import { libraryItemKey, type LibraryEntry } from '../services/project/library/libraryEntry'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

/** Tiles are dragged onto folder tiles. */
export function useTileDrag(library: ProjectLibrary, entryOf: (event: Event) => LibraryEntry | undefined) {
  /** Key of the folder that would take what is dragged. */
  const dropKey = ref<string | null>(null)
  let dragged: LibraryEntry[] = []

  function end() {
    dropKey.value = null
    dragged = []
  }

  const listeners = {
    dragstart(event: DragEvent) {
      const entry = entryOf(event)
      if (!entry || !event.dataTransfer) return
      // A tile outside the selection replaces it; a selected one takes the whole selection along.
      if (!library.isSelected(entry)) library.select(entry)
      dragged = library.selected.value
      event.dataTransfer.setData('text/plain', dragged.map(libraryItemKey).join(','))
      event.dataTransfer.effectAllowed = 'move'
    },
    dragover(event: DragEvent) {
      const entry = entryOf(event)
      const isTarget = entry?.kind === 'folder' && !dragged.includes(entry)
      dropKey.value = isTarget ? libraryItemKey(entry) : null
    },
    dragleave(event: DragEvent) {
      const { currentTarget, relatedTarget } = event
      // The event also fires when the pointer passes between elements inside, where the mark must
      // stay.
      const isInside = relatedTarget instanceof Node && (currentTarget as Node).contains(relatedTarget)
      if (!isInside) dropKey.value = null
    },
    async drop(event: DragEvent) {
      const folder = entryOf(event)
      // Taken before `end` empties `dragged`; a folder dropped on itself is left out.
      const moved = dragged.filter(entry => entry !== folder)
      end()
      if (folder?.kind !== 'folder' || moved.length === 0) return
      const failure = await library.moveInto(moved, folder.id)
      if (failure) library.error.value = failure
    },
    dragend: end,
  }
  return { dropKey, listeners }
}

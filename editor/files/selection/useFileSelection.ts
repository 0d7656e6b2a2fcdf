import { ref } from 'vue'
import { clamp } from '../../model/numbers'
import { toggled } from '../../model/toggled'
import { boxesMeet, useRubberBand, type Box } from './useRubberBand'

/** Begins the selection id of a folder, before its name; a file is selected by its id. */
export const FOLDER_SELECTION_PREFIX = 'folder:'

export const folderSelectionId = (name: string) => FOLDER_SELECTION_PREFIX + name

/** The name in a folder's selection id; null for the id of a file. */
export const folderNameIn = (id: string) =>
  id.startsWith(FOLDER_SELECTION_PREFIX) ? id.slice(FOLDER_SELECTION_PREFIX.length) : null

/** Thinner bands come from an unsteady click. */
const THIN_PX = 5

/** What is selected in one folder: by click, by keys and by the rubber band. */
export function useFileSelection() {
  const selectedIds = ref<string[]>([])
  /** Where ranges begin. */
  const lastClickedId = ref<string | null>(null)
  /** Position of the keyboard's item among the visible ids; -1 for none. */
  const focusedIndex = ref(-1)

  function selectSingle(id: string): void {
    selectedIds.value = [id]
    lastClickedId.value = id
  }

  function toggleSelect(id: string): void {
    selectedIds.value = toggled(selectedIds.value, id)
    lastClickedId.value = id
  }

  function rangeSelect(id: string, visibleIds: readonly string[]): void {
    const anchor = lastClickedId.value === null ? -1 : visibleIds.indexOf(lastClickedId.value)
    const target = visibleIds.indexOf(id)
    if (anchor < 0 || target < 0) selectSingle(id)
    else selectedIds.value = visibleIds.slice(Math.min(anchor, target), Math.max(anchor, target) + 1)
  }

  function handleClick(id: string, click: MouseEvent, visibleIds: readonly string[]): void {
    if (click.ctrlKey || click.metaKey) toggleSelect(id)
    else if (click.shiftKey) rangeSelect(id, visibleIds)
    else selectSingle(id)
    focusedIndex.value = visibleIds.indexOf(id)
  }

  function moveFocus(step: number, visibleIds: readonly string[], extend: boolean): void {
    if (visibleIds.length === 0) return
    const last = visibleIds.length - 1
    const isFocused = focusedIndex.value >= 0 && focusedIndex.value <= last
    const wanted = isFocused ? focusedIndex.value + step : step > 0 ? 0 : last
    const next = clamp(wanted, 0, last)
    const id = visibleIds[next]
    if (id === undefined || next === focusedIndex.value) return
    focusedIndex.value = next
    if (extend) {
      lastClickedId.value ??= id
      rangeSelect(id, visibleIds)
    } else selectSingle(id)
  }

  // ---- The rubber band ----

  const { selectionBox, selectionBoxStyle, box, startBand, stretchBand, endBand } = useRubberBand()
  let tiles: ReadonlyMap<string, Box> = new Map()

  return {
    selectedIds,
    lastClickedId,
    focusedIndex,
    selectSingle,
    toggleSelect,
    rangeSelect,
    handleClick,
    moveFocus,
    selectAll(ids: readonly string[]): void {
      selectedIds.value = [...ids]
    },
    clearSelection(): void {
      selectedIds.value = []
      lastClickedId.value = null
      focusedIndex.value = -1
    },
    isSelected: (id: string) => selectedIds.value.includes(id),

    selectionBox,
    selectionBoxStyle,
    /** The provider tells, once, where every tile lies in the content. */
    startDragSelect(
      press: MouseEvent,
      content: Element | null,
      provider: () => ReadonlyMap<string, Box>,
    ): void {
      tiles = provider()
      startBand(press, content)
    },
    updateDragSelect(move: MouseEvent, content: Element | null): void {
      if (!selectionBox.value.active) return
      stretchBand(move, content)
      const isThin = box.value.width <= THIN_PX || box.value.height <= THIN_PX
      selectedIds.value = isThin
        ? []
        : [...tiles].filter(([, tile]) => boxesMeet(tile, box.value)).map(([id]) => id)
    },
    endDragSelect(): void {
      endBand()
      tiles = new Map()
    },
  }
}

export type FileSelection = ReturnType<typeof useFileSelection>

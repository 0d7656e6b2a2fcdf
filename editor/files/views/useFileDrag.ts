/*
 * Follows a drag that began in this view, from the item picked up to the folder or parent strip it
 * is dropped on. dragstart fills draggedIds, dragover marks the place under the pointer, and drop
 * hands the ids to the given callbacks. While draggedIds is empty, dragover and drop do nothing,
 * which keeps drags from elsewhere out.
 */
import { ref } from 'vue'
import { folderNameIn } from '../selection/useFileSelection'
import { FILE_DRAG_TYPE, type FileViewItem, type FileViewProps } from './fileView'

interface Drops {
  ontoFolder(fileIds: string[], name: string): void
  ontoParent(fileIds: string[]): void
}

/** Files are dragged onto folders and onto the strip that stands for the folder above. */
export function useFileDrag(
  props: FileViewProps,
  itemOf: (event: Event) => FileViewItem | undefined,
  drops: Drops,
) {
  // Kept here because browsers don't let the data of a drag be read before the drop.
  const draggedIds = ref<readonly string[]>([])
  /** The folder that would take what is dragged. */
  const dropFolder = ref<string | null>(null)
  const isOverParent = ref(false)

  const isParent = ({ target }: Event) => target instanceof Element && target.closest('.parent-drop') !== null

  function end(): void {
    draggedIds.value = []
    dropFolder.value = null
    isOverParent.value = false
  }

  const listeners = {
    dragstart(event: DragEvent) {
      const item = itemOf(event)
      // Cancelling dragstart stops the drag, so folders can't be dragged.
      if (item?.type !== 'file' || !event.dataTransfer) return event.preventDefault()
      const isOfMany = props.selectedIds.length > 1 && props.selectedIds.includes(item.id)
      // Dragging one of several selected items takes the selected files along and leaves selected
      // folders out. With a, b and a folder selected, dragging a carries a and b; dragging an
      // unselected c carries c alone.
      draggedIds.value = isOfMany ? props.selectedIds.filter(id => folderNameIn(id) === null) : [item.id]
      event.dataTransfer.setData(FILE_DRAG_TYPE, JSON.stringify(draggedIds.value))
      event.dataTransfer.effectAllowed = 'move'
    },
    dragover(event: DragEvent) {
      if (draggedIds.value.length === 0) return
      const item = itemOf(event)
      dropFolder.value = item?.type === 'folder' ? item.folder.name : null
      isOverParent.value = isParent(event)
      if (event.dataTransfer) {
        event.dataTransfer.dropEffect = dropFolder.value !== null || isOverParent.value ? 'move' : 'none'
      }
    },
    dragleave({ currentTarget, relatedTarget }: DragEvent) {
      // Moving between elements inside the view also fires dragleave; clearing the marks then
      // would make them flicker.
      if (relatedTarget instanceof Node && (currentTarget as Node).contains(relatedTarget)) return
      dropFolder.value = null
      isOverParent.value = false
    },
    drop(event: DragEvent) {
      // Copied first, since end() empties the list. The marks are cleared before the callbacks
      // run, whatever was hit.
      const fileIds = [...draggedIds.value]
      const item = itemOf(event)
      end()
      if (fileIds.length === 0) return
      if (item?.type === 'folder') drops.ontoFolder(fileIds, item.folder.name)
      else if (isParent(event)) drops.ontoParent(fileIds)
    },
    dragend: end,
  }
  return { draggedIds, dropFolder, isOverParent, listeners }
}

import { ref } from 'vue'

export const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

/** Files dragged in from outside the application, over one element and what lies in it. */
export function useOutsideDrop(take: (files: File[], event: DragEvent) => void) {
  const isOver = ref(false)
  /** Elements that the drag has entered and not left; they nest. */
  let entered = 0

  const listeners = {
    dragenter(event: DragEvent) {
      event.preventDefault()
      if (!carriesFiles(event)) return
      entered++
      isOver.value = true
    },
    dragover(event: DragEvent) {
      event.preventDefault()
      if (!event.dataTransfer || !carriesFiles(event)) return
      event.dataTransfer.dropEffect = 'copy'
      isOver.value = true
    },
    dragleave(event: DragEvent) {
      if (!carriesFiles(event)) return
      entered = Math.max(0, entered - 1)
      if (entered === 0) isOver.value = false
    },
    drop(event: DragEvent) {
      event.preventDefault()
      entered = 0
      isOver.value = false
      const files = [...(event.dataTransfer?.files ?? [])]
      if (files.length > 0) take(files, event)
    },
  }
  return { isOver, listeners }
}

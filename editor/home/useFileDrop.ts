import { ref } from 'vue'
import type { PreparedFile } from '../services/project/library/droppedFiles'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

/** A new project that begins with one media file. */
export type StartFromRequest = Exclude<PreparedFile, { error: string }>

/** Media dropped from outside the application starts a project. */
export function useFileDrop(library: ProjectLibrary, start: (request: StartFromRequest) => void) {
  const isOver = ref(false)
  /** Elements that the drag has entered and not left; they nest. */
  let entered = 0

  async function startFrom(files: File[]) {
    const [file] = files
    if (!file) return
    library.error.value = files.length > 1 ? 'Drop one file at a time — each one starts its own project.' : ''
    const prepared = await library.prepareDroppedFile(file)
    if ('error' in prepared) library.error.value = prepared.error
    else start(prepared)
  }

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
      void startFrom([...(event.dataTransfer?.files ?? [])])
    },
  }
  return { isOver, listeners }
}

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

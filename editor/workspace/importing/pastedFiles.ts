import { isTakenElsewhere } from '../editorKeys'

interface Options {
  /** False while the editor is out of sight. */
  isVisible: () => boolean
  importFiles: (files: File[]) => unknown
}

/** Takes in pictures and files from the system's clipboard. Copied clips never get here: their key is used up. */
export function createPasteHandler({ isVisible, importFiles }: Options) {
  return function handlePaste(event: ClipboardEvent): void {
    const files = [...(event.clipboardData?.files ?? [])]
    if (files.length === 0 || !isVisible() || isTakenElsewhere(event)) return
    event.preventDefault()
    importFiles(files)
  }
}

/*
 * Holds one record of what was taken and from which folder, and answers where it may go. Copy and
 * cut replace the whole record, and the paste checks and the ids of cut items are worked out from
 * it on demand. Pasting itself happens elsewhere, so the record stays until it is cleared or
 * replaced.
 */
import { computed, shallowRef } from 'vue'
import { pathText, type FileManagerFile } from '../fileRecords'
import { folderSelectionId } from './useFileSelection'

export interface FileClipboard {
  mode: 'copy' | 'cut'
  files: FileManagerFile[]
  folderNames: string[]
  /** The folder that they were taken from. */
  sourcePath: string[]
}

/** One browser's own clipboard; the system's is left alone. */
export function useFileClipboard() {
  const clipboard = shallowRef<FileClipboard | null>(null)

  const take =
    (mode: FileClipboard['mode']) =>
    (
      files: readonly FileManagerFile[],
      folderNames: readonly string[],
      sourcePath: readonly string[],
    ): void => {
      // The lists are copied, so later changes to the caller's arrays don't reach the clipboard. A
      // shallowRef reacts to a new record, not to changes within one.
      clipboard.value = {
        mode,
        files: [...files],
        folderNames: [...folderNames],
        sourcePath: [...sourcePath],
      }
    }

  /** What is cut can't stay where it is, nor go into itself. */
  function canPasteInto(path: readonly string[]): boolean {
    if (!clipboard.value) return false
    const { mode, folderNames, sourcePath } = clipboard.value
    if (mode === 'copy') return true
    // The closing slash makes whole names compare: "AB/" doesn't begin with "A/", but "A/Inner/"
    // and "A/" itself do.
    const target = `${pathText(path)}/`
    const isInside = (folder: string) => target.startsWith(`${pathText([...sourcePath, folder])}/`)
    return pathText(path) !== pathText(sourcePath) && !folderNames.some(isInside)
  }

  return {
    clipboard,
    hasClipboard: computed(() => clipboard.value !== null),
    copy: take('copy'),
    cut: take('cut'),
    clear: () => void (clipboard.value = null),
    canPasteInto,
    canPasteIntoFolder: (name: string, currentPath: readonly string[]) =>
      canPasteInto([...currentPath, name]),
    /** Selection ids of what is cut. */
    getCutItemIds(): Set<string> {
      // Copied items give an empty set, since they stay where they are.
      if (clipboard.value?.mode !== 'cut') return new Set()
      const { files, folderNames } = clipboard.value
      return new Set([...files.map(({ id }) => id), ...folderNames.map(folderSelectionId)])
    },
  }
}

/*
 * Holds the state of a single context menu: whether it is open, where, and for what. The file,
 * folder and background variants build a target and pass through showMenu, so opening for another
 * target replaces the earlier one.
 */
import { shallowRef } from 'vue'
import type { FileManagerFile } from '../fileRecords'

/** What was right-clicked. */
export type FileMenuTarget =
  | { type: 'file'; file: FileManagerFile }
  | {
      type: 'folder'
      folderName: string
      readonly?: boolean
      /** What is on the clipboard can go in there. */
      canPaste?: boolean
      kind?: string | null
    }
  | { type: 'background' }

export interface FileMenuState {
  open: boolean
  /** In pixels of the window. */
  x: number
  y: number
  target: FileMenuTarget
}

export function useFileContextMenu() {
  const menuState = shallowRef<FileMenuState>({ open: false, x: 0, y: 0, target: { type: 'background' } })

  function showMenu(event: MouseEvent, target: FileMenuTarget): void {
    // Keeps the browser's own menu away.
    event.preventDefault()
    // Without this, a handler on an enclosing element could replace the target with its own.
    event.stopPropagation()
    menuState.value = { open: true, x: event.clientX, y: event.clientY, target }
  }

  return {
    menuState,
    showMenu,
    // Position and target are kept on closing, so a menu that fades out doesn't change its content
    // or jump.
    hideMenu: () => void (menuState.value = { ...menuState.value, open: false }),
    showFileMenu: (event: MouseEvent, file: FileManagerFile) => showMenu(event, { type: 'file', file }),
    showFolderMenu: (
      event: MouseEvent,
      folderName: string,
      readonly = false,
      canPaste = false,
      kind: string | null = null,
    ) => showMenu(event, { type: 'folder', folderName, readonly, canPaste, kind }),
    showBackgroundMenu: (event: MouseEvent) => showMenu(event, { type: 'background' }),
  }
}

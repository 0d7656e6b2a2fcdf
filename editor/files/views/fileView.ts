import type { FileManagerFile, FileManagerFolder } from '../fileRecords'

/** What both views of a folder are given. */
export interface FileViewProps {
  files: readonly FileManagerFile[]
  folders: readonly FileManagerFolder[]
  /** As selection ids, like all that follow. */
  selectedIds: readonly string[]
  /** Cut and not pasted yet: shown faded. */
  cutItemIds?: ReadonlySet<string>
  /** Files that whoever picks one here can't use. */
  unusableFileIds?: ReadonlySet<string>
  /** The item that the keys have moved to. */
  focusedId?: string | null
  readonly?: boolean
  /** Files can't be brought in from outside. */
  refusesUploads?: boolean
  /** Files can be dropped on a strip that stands for the folder above. */
  showParentDrop?: boolean
  parentFolderName?: string
  /** Files of many folders are shown, each with its own. */
  showFolderPath?: boolean
  /** The element that scrolls the view. */
  scroller?: HTMLElement | null
}

/** What happens in either view. It changes nothing by itself. */
export interface FileViewEvents {
  select: [id: string, click: MouseEvent]
  'open-file': [file: FileManagerFile]
  'open-folder': [name: string]
  'delete-file': [file: FileManagerFile]
  'delete-folder': [name: string]
  'context-file': [press: MouseEvent, file: FileManagerFile]
  'context-folder': [press: MouseEvent, name: string]
  'context-background': [press: MouseEvent]
  'move-to-folder': [fileIds: string[], name: string]
  'move-to-parent': [fileIds: string[]]
  'upload-external': [files: File[]]
  'rename-file': [file: FileManagerFile, name: string]
  'rename-folder': [oldName: string, name: string]
}

export type FileViewItem =
  | { type: 'folder'; id: string; folder: FileManagerFolder }
  | { type: 'file'; id: string; file: FileManagerFile }

/** Carries the ids of dragged files as a JSON list. */
export const FILE_DRAG_TYPE = 'application/x-file-ids'

import type { FileManagerFile, FileManagerFolder } from '../fileRecords'

/**
 * What a browser asks its host to do; the host changes the storage and lists again. A path given as a list holds
 * folder names from the root down; a path text joins them with "/", and null stands for the root.
 */
export interface FileManagerEvents {
  'open-bundle': [folder: FileManagerFolder]
  'show-bundle': [folder: FileManagerFolder]
  'download-bundle': [folder: FileManagerFolder]
  upload: [files: File[], folder: string | null]
  delete: [file: FileManagerFile]
  'bulk-delete': [fileIds: string[]]
  'delete-folder': [path: string[]]
  'create-folder': [parentPath: string[], name: string]
  'create-doc': [path: string[]]
  'open-doc': [file: FileManagerFile]
  'create-video': [path: string[]]
  'edit-video': [file: FileManagerFile]
  'set-note': [fileId: string, note: string | null]
  download: [files: FileManagerFile[]]
  move: [fileIds: string[], folder: string | null]
  rename: [file: FileManagerFile, name: string]
  'rename-folder': [oldName: string, name: string, parentPath: string[]]
  duplicate: [file: FileManagerFile]
  'copy-paste': [
    files: FileManagerFile[],
    folderNames: string[],
    sourcePath: string[],
    targetFolder: string | null,
  ]
  'move-folder': [from: string, to: string]
  'path-change': [path: string[]]
  share: [what: { type: 'file'; file: FileManagerFile } | { type: 'folder'; folderName: string }]
  'selection-change': [ids: string[]]
  pick: [files: FileManagerFile[]]
}

export type EmitOperation = <Name extends keyof FileManagerEvents>(
  name: Name,
  ...values: FileManagerEvents[Name]
) => void

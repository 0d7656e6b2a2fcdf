import type { FileManagerFile } from '../fileRecords'

/** What the person is asked about before anything is deleted. */
export interface DeleteTarget {
  type: 'file' | 'folder'
  files: FileManagerFile[]
  /** Of a folder that is deleted alone. */
  folderPath: string[]
  folderName: string
  /** Folders that go together with the files. */
  _pendingFolders?: string[][]
  /** There is no file in any of it, and only files go to the recycle bin. */
  isEmpty: boolean
}

export const noDeleteTarget: DeleteTarget = {
  type: 'file',
  files: [],
  folderPath: [],
  folderName: '',
  isEmpty: true,
}

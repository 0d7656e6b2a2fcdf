/** A file of the workspace as the files browser shows it. */
export interface FileManagerFile {
  id: string
  fileName: string
  /** Where its bytes are served to the signed-in person; empty when there are none. */
  fileUrl: string
  /** A small picture of the file. */
  thumbnailUrl?: string
  fileSize: number | null
  fileType: string | null
  /** The names of its folders joined with "/"; null outside of all folders. */
  folder: string | null
  createdAt?: string
  updatedAt?: string
  /** Stands in for a missing `createdAt` when files are sorted. */
  modifiedAt?: string
  note?: string | null
  linkedRecordType?: string | null
  /** Names the record that the file belongs to and is deleted with. */
  linkedRecordLabel?: string | null
  readonly?: boolean
  /** The text of a document that has no stored bytes. */
  content?: string
}

/** What marks a folder as more than a plain one. */
export interface FolderMeta {
  /** "video_project" for the bundle of a video project with its media. */
  kind?: string | null
  projectFileId?: string | null
  sizeBytes?: number | null
}

export interface FileManagerFolder extends FolderMeta {
  name: string
  /** The files in it, those of its subfolders included. */
  count: number
  color?: string
  /** What peeks out of the drawn folder. */
  previewFiles?: FolderPreview[]
  readonly?: boolean
}

export interface FolderPreview {
  fileName: string
  thumbnailUrl?: string
}

/** A file to show: its folder is opened, and the file selected and scrolled into sight. */
export interface FileRevealTarget {
  fileId: string
  path: string[]
  /** Grows with each request, so that the same file can be asked for again. */
  seq: number
}

export const isBundle = (folder: FolderMeta | undefined) => folder?.kind === 'video_project'

/** Of a folder by its names from the root down. */
export const pathText = (names: readonly string[]) => names.join('/')

export const pathNames = (path: string | null) => (path ? path.split('/') : [])

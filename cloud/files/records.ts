/*
 * Adds and looks up the database rows of files and shapes them for clients. Lookups go through
 * findFile, which needs both the workspace and the file id and skips deleted rows; liveFile turns
 * a miss into a 404. Times are stored as numbers and leave as ISO strings.
 */
import { mimeTypeByName } from '../../media/formats'
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'

export interface FileRow {
  id: string
  workspaceId: string
  scope: string
  scopeId: string | null
  folderId: string | null
  displayName: string
  mimeType: string
  size: number
  blob: string
  category: string | null
  note: string | null
  facts: string | null
  createdAt: number
  updatedAt: number
  deletedAt: number | null
}

export interface Place {
  scope: string
  scopeId: string | null
  folderId: string | null
}

export interface NewFile extends Place {
  workspaceId: string
  displayName: string
  mimeType: string
  size: number
  blob: string
  category?: string | null
  copiedFrom?: string
}

export function addFile(cloud: Cloud, file: NewFile): FileRow {
  const id = crypto.randomUUID()
  const now = cloud.now()
  // A name of nothing but spaces becomes Untitled, and a longer one is cut to 255 characters.
  const displayName = file.displayName.trim().slice(0, 255) || 'Untitled'
  const mimeType = file.mimeType || 'application/octet-stream'
  const { category = null, copiedFrom = null } = file
  // The spread comes first so that the tidied name, type and defaults replace what the caller
  // gave.
  cloud.db.insert('files', {
    ...file,
    id,
    displayName,
    mimeType,
    category,
    copiedFrom,
    createdAt: now,
    updatedAt: now,
  })
  // Read back, so the caller gets the row as stored, with the columns that the insert left out.
  return liveFile(cloud, file.workspaceId, id)
}

/** A file of the workspace that is not in the recycle bin. */
export function findFile(cloud: Cloud, workspaceId: string, id: string): FileRow | undefined {
  return cloud.db.get(
    'SELECT * FROM files WHERE id = ? AND workspaceId = ? AND deletedAt IS NULL',
    id,
    workspaceId,
  )
}

/**
 * A file of another workspace fails just like one that is gone, so the answer doesn't tell that it
 * exists.
 */
export function liveFile(cloud: Cloud, workspaceId: string, id: string): FileRow {
  const file = findFile(cloud, workspaceId, id)
  if (!file) throw noSuchFile()
  return file
}

export const noSuchFile = () => new Refusal(404, 'That file no longer exists.')

/**
 * The path must end in stream, because fileRecord swaps that ending for thumbnail.
 */
export const streamPathOf = (file: Pick<FileRow, 'id' | 'workspaceId'>): string =>
  `/organizations/${file.workspaceId}/files/${file.id}/stream`

/** The record as clients read it. */
export function fileRecord(cloud: Cloud, file: FileRow) {
  const streamPath = streamPathOf(file)
  // Without ffmpeg no thumbnail path is offered, not even for images.
  const hasPicture = /^(image|video)\//.test(file.mimeType) && cloud.ffmpeg.isPresent
  return {
    id: file.id,
    displayName: file.displayName,
    mimeType: file.mimeType,
    fileSize: file.size,
    folderId: file.folderId,
    streamPath,
    thumbnailPath: hasPicture ? streamPath.replace(/stream$/, 'thumbnail') : null,
    category: file.category,
    note: file.note,
    createdAt: new Date(file.createdAt).toISOString(),
    updatedAt: new Date(file.updatedAt).toISOString(),
    linkedRecordType: null,
    linkedRecordLabel: null,
  }
}

/** What a client says a file is or, when it doesn't know, what the name tells. */
export function mimeTypeOf(given: string | null | undefined, name: string): string {
  // The general binary type says nothing about the content, so it counts as not knowing.
  return given && given !== 'application/octet-stream' ? given : mimeTypeByName(name)
}

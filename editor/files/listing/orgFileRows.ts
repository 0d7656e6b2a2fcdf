import { apiUrl } from '../../services/requestHeaders'
import type { OrgFile, OrgFolder } from '../../services/filesApi'
import type { FileManagerFile, FileManagerFolder, FolderMeta } from '../fileRecords'

/** What the service answered for one listing. Never changed in place. */
export interface OrgListing {
  files: OrgFile[]
  folders: OrgFolder[]
}

/** Where each folder of a listing stands. */
interface FolderPaths {
  pathById: ReadonlyMap<string, string>
  idByPath: ReadonlyMap<string, string>
  /** Paths that more than one folder has. What they mean can't be told, so nothing is changed through them. */
  ambiguous: ReadonlySet<string>
}

/** Paths are the names of the folders joined with "/"; a folder whose parent isn't listed begins a path. */
export function folderPaths(folders: OrgFolder[]): FolderPaths {
  const byId = new Map(folders.map(folder => [folder.id, folder]))
  const pathById = new Map<string, string>()
  const idByPath = new Map<string, string>()
  const ambiguous = new Set<string>()

  function pathOf(folder: OrgFolder, below = new Set<string>()): string {
    const known = pathById.get(folder.id)
    if (known !== undefined) return known
    below.add(folder.id)
    const parent = byId.get(folder.parentFolderId ?? '')
    const isCircle = parent && below.has(parent.id)
    const path = parent && !isCircle ? `${pathOf(parent, below)}/${folder.name}` : folder.name
    pathById.set(folder.id, path)
    return path
  }

  for (const folder of folders) {
    const path = pathOf(folder)
    if (idByPath.has(path)) ambiguous.add(path)
    idByPath.set(path, folder.id)
  }
  return { pathById, idByPath, ambiguous }
}

export function fileRows(files: OrgFile[], { pathById }: FolderPaths): FileManagerFile[] {
  return files.map(file => ({
    id: file.id,
    fileName: file.displayName,
    fileUrl: file.streamPath ? apiUrl(file.streamPath) : '',
    thumbnailUrl: file.thumbnailPath ? apiUrl(file.thumbnailPath) : undefined,
    fileSize: Number(file.fileSize) || 0,
    fileType: file.mimeType,
    folder: pathById.get(file.folderId ?? '') ?? null,
    createdAt: file.createdAt,
    updatedAt: file.updatedAt,
    note: file.note ?? null,
    linkedRecordType: file.linkedRecordType ?? null,
    linkedRecordLabel: file.linkedRecordLabel ?? null,
  }))
}

export function topFolderRows(folders: OrgFolder[], files: FileManagerFile[]): FileManagerFolder[] {
  const counts = new Map<string, number>()
  for (const { folder } of files) {
    const top = folder?.split('/', 1)[0]
    if (top) counts.set(top, (counts.get(top) ?? 0) + 1)
  }
  return folders
    .filter(folder => !folder.parentFolderId)
    .map(folder => ({ name: folder.name, count: counts.get(folder.name) ?? 0, ...metaOf(folder) }))
}

/** What is special about folders, by path; plain folders are left out. */
export function folderMeta(folders: OrgFolder[], { pathById }: FolderPaths): Record<string, FolderMeta> {
  return Object.fromEntries(
    folders.filter(({ kind }) => kind).map(folder => [pathById.get(folder.id) ?? '', metaOf(folder)]),
  )
}

const metaOf = ({ kind, projectFileId, bundleSizeBytes }: OrgFolder): FolderMeta => ({
  kind: kind ?? null,
  projectFileId: projectFileId ?? null,
  sizeBytes: bundleSizeBytes === undefined || bundleSizeBytes === null ? null : Number(bundleSizeBytes),
})

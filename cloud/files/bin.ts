import type { Cloud } from '../cloud'
import { filesIn, findFolder, folderNamed, folderTree, freeFolderName, type FolderRow } from './folders'
import { type FileRow, findFile, noSuchFile } from './records'

interface BundleRow {
  projectId: string
  bundleId: string | null
}

/** Moves files to the recycle bin; the file of a bundled project takes the whole project with it. */
export function binFiles(cloud: Cloud, workspaceId: string, fileIds: string[]): void {
  cloud.db.atOnce(() => {
    for (const id of fileIds) {
      const bundle = bundleOf(cloud, workspaceId, id)
      if (bundle) binFolder(cloud, bundle)
      else setDeleted(cloud, findFile(cloud, workspaceId, id) ? [id] : [], cloud.now())
    }
  })
}

/** Moves a folder's files to the recycle bin. Media that projects elsewhere use goes to one of them instead. */
export function binFolder(cloud: Cloud, folder: FolderRow): void {
  cloud.db.atOnce(() => {
    for (const { file, neededBy } of mediaNeededElsewhere(cloud, folder))
      cloud.db.run('UPDATE files SET folderId = ? WHERE id = ?', neededBy.bundleId, file.id)
    const tree = folderTree(cloud, folder.id)
    const now = cloud.now()
    setDeleted(
      cloud,
      filesIn(cloud, tree).map(file => file.id),
      now,
    )
    for (const id of tree)
      cloud.db.run('UPDATE folders SET deletedAt = coalesce(deletedAt, ?) WHERE id = ?', now, id)
  })
}

/** Files inside project bundles that a project outside of the folder uses too, as after a fork. */
export function mediaNeededElsewhere(cloud: Cloud, folder: FolderRow) {
  const tree = folderTree(cloud, folder.id)
  const leaving = new Set(filesIn(cloud, tree).map(file => file.id))
  const bundles = tree.filter(id => findFolder(cloud, folder.workspaceId, id)?.isBundle)
  const inBundles = new Set(bundles.flatMap(id => folderTree(cloud, id)))
  return filesIn(cloud, [...inBundles]).flatMap(file => {
    const neededBy = cloud.db
      .all<BundleRow>(
        `SELECT projectId, bundleId FROM projectMedia JOIN projects ON projects.id = projectId
         JOIN files ON files.id = projectId
         WHERE fileId = ? AND deletedAt IS NULL AND workspaceId = ?`,
        file.id,
        file.workspaceId,
      )
      .find(project => !leaving.has(project.projectId))
    return neededBy ? [{ file, neededBy }] : []
  })
}

/** What went to the bin with the project it lay in comes back for one that uses it. */
export function bringBackMedia(cloud: Cloud, projectId: string, fileId: string): void {
  cloud.db.run(
    `UPDATE files SET deletedAt = NULL, folderId = (SELECT bundleId FROM projects WHERE id = ?)
     WHERE id = ? AND workspaceId = (SELECT workspaceId FROM files WHERE id = ?)
     AND deletedAt = (SELECT deletedAt FROM folders WHERE id = files.folderId AND isBundle)`,
    projectId,
    fileId,
    projectId,
  )
}

/** The folder that holds a project and its media, when the file is a project that has one. */
export function bundleOf(cloud: Cloud, workspaceId: string, fileId: string): FolderRow | undefined {
  return cloud.db.get(
    `SELECT folders.* FROM projects JOIN folders ON folders.id = bundleId
     WHERE projects.id = ? AND workspaceId = ? AND deletedAt IS NULL`,
    fileId,
    workspaceId,
  )
}

export function binnedFiles(cloud: Cloud, workspaceId: string): FileRow[] {
  return cloud.db.all(
    'SELECT * FROM files WHERE workspaceId = ? AND deletedAt IS NOT NULL ORDER BY deletedAt DESC, displayName',
    workspaceId,
  )
}

export function binnedFile(cloud: Cloud, workspaceId: string, id: string): FileRow {
  const file = cloud.db.get<FileRow>(
    'SELECT * FROM files WHERE id = ? AND workspaceId = ? AND deletedAt IS NOT NULL',
    id,
    workspaceId,
  )
  if (!file) throw noSuchFile()
  return file
}

/**
 * Brings a file back to its folder, which comes back too. A project returns with the media it went with, and with
 * what it uses of other projects that are in the bin.
 */
export function restoreFile(cloud: Cloud, file: FileRow): void {
  cloud.db.atOnce(() => {
    const project = cloud.db.get<{ bundleId: string | null }>(
      'SELECT bundleId FROM projects WHERE id = ?',
      file.id,
    )
    const together = project?.bundleId ? folderTree(cloud, project.bundleId) : []
    const companions = together.flatMap(id =>
      cloud.db.all<FileRow>('SELECT * FROM files WHERE folderId = ? AND deletedAt = ?', id, file.deletedAt),
    )
    restoreInPlace(cloud, [file, ...companions])
    if (!project) return
    const used = cloud.db.all<FileRow>(
      `SELECT files.* FROM files JOIN projectMedia ON fileId = files.id
       WHERE projectId = ? AND workspaceId = ? AND deletedAt IS NOT NULL`,
      file.id,
      file.workspaceId,
    )
    for (const media of used) bringBackMedia(cloud, file.id, media.id)
    // From a folder that was deleted with the project in it.
    const stillBinned = used.filter(media => !findFile(cloud, media.workspaceId, media.id))
    restoreInPlace(
      cloud,
      stillBinned.filter(media => media.deletedAt === file.deletedAt),
    )
  })
}

function restoreInPlace(cloud: Cloud, files: readonly FileRow[]): void {
  for (const { id, folderId } of files)
    cloud.db.run(
      'UPDATE files SET deletedAt = NULL, folderId = ? WHERE id = ?',
      restoredFolder(cloud, folderId),
      id,
    )
}

/** The living folder for a binned one: itself, restored, or another that has taken its name meanwhile. */
function restoredFolder(cloud: Cloud, id: string | null): string | null {
  const folder = id && cloud.db.get<FolderRow>('SELECT * FROM folders WHERE id = ?', id)
  if (!folder) return null
  if (folder.deletedAt === null) return folder.id
  const { workspaceId, scope, scopeId, isBundle } = folder
  const parentId = restoredFolder(cloud, folder.parentId)
  const place = { scope, scopeId, folderId: parentId }
  const successor = folderNamed(cloud, workspaceId, place, folder.name)
  if (successor && !isBundle && !successor.isBundle) return successor.id
  const name = freeFolderName(cloud, workspaceId, place, folder.name)
  cloud.db.run(
    'UPDATE folders SET deletedAt = NULL, parentId = ?, name = ? WHERE id = ?',
    parentId,
    name,
    folder.id,
  )
  return folder.id
}

function setDeleted(cloud: Cloud, fileIds: string[], at: number): void {
  for (const id of fileIds) cloud.db.run('UPDATE files SET deletedAt = ? WHERE id = ?', at, id)
}

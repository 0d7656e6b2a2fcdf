/*
 * Offers listing, making, changing and deleting folders over HTTP. The handlers look up the folder
 * or place within the caller's workspace first, leave naming and moving rules to the functions in
 * folders, and turn rows into the shape clients get with folderRecord. Refusals are thrown from
 * those functions, so the handlers hold no error branches. Folders that hold a video project need
 * extra work here: renaming reaches into the bundle, and their records carry the project's id and
 * size.
 */
import type { Cloud } from '../cloud'
import { renameBundle } from '../projects/bundle'
import { type App, fields, text } from '../shapes'
import { binFolder } from './bin'
import {
  addFolder,
  checkFolderName,
  type FolderRow,
  folderTree,
  liveFolder,
  moveFolder,
  placeFor,
} from './folders'

const id = text({ min: 1, max: 100 })
/**
 * No minimum is set, so a blank name gets this far and is refused by checkFolderName when a folder
 * is made.
 */
const name = text({ max: 200 })
const params = fields({ folder: id })

export function folderRoutes(app: App, cloud: Cloud): void {
  const listing = fields({}, { scope: id, scopeId: id, parentFolderId: id })
  app.get('/folders', { schema: { querystring: listing } }, ({ workspaceId, query }) => {
    const parent = query.parentFolderId ?? null
    // Answers 404 for a parent that is gone, where the query alone would give an empty list.
    if (parent) liveFolder(cloud, workspaceId, parent)
    // Without a parent all folders are listed, those at the top first: one client looks for a folder at the
    // top, another works out the paths of all of them, and both ask the same.
    const rows = cloud.db.all<FolderRow>(
      `SELECT * FROM folders WHERE workspaceId = ? AND deletedAt IS NULL AND scope = ? AND scopeId IS ?
       AND (? IS NULL OR parentId = ?) ORDER BY parentId IS NOT NULL, name COLLATE NOCASE, id`,
      workspaceId,
      query.scope ?? 'org',
      query.scopeId ?? null,
      parent,
      parent,
    )
    return { folders: rows.map(row => folderRecord(cloud, row)) }
  })

  app.post(
    '/folders',
    { schema: { body: fields({ name }, { scope: id, scopeId: id, parentFolderId: id }) } },
    ({ workspaceId, body }) => {
      // With a parent, scope and scopeId come from that folder and those in the body are ignored.
      // Without one the body decides, and the scope falls back to “org”.
      const place = placeFor(cloud, workspaceId, { ...body, folderId: body.parentFolderId })
      const folder = addFolder(
        cloud,
        workspaceId,
        place,
        checkFolderName(cloud, workspaceId, place, body.name),
      )
      return { folder: folderRecord(cloud, folder) }
    },
  )

  app.patch(
    '/folders/:folder',
    { schema: { params, body: fields({}, { name, parentFolderId: id }) } },
    ({ workspaceId, params, body }) => {
      cloud.db.atOnce(() => {
        const folder = liveFolder(cloud, workspaceId, params.folder)
        // Leaving parentFolderId out keeps the folder where it is, while null moves it to the top,
        // so the test is for undefined only.
        if (body.parentFolderId !== undefined) moveFolder(cloud, folder, body.parentFolderId)
        // The row is read again because the move may have changed its parent and, for a bundle,
        // its name. With the old row the new name would be compared with the folders of the former
        // place.
        if (body.name) renameFolder(cloud, liveFolder(cloud, workspaceId, folder.id), body.name)
      })
      return { folder: folderRecord(cloud, liveFolder(cloud, workspaceId, params.folder)) }
    },
  )

  app.delete('/folders/:folder', { schema: { params } }, ({ workspaceId, params }, reply) => {
    binFolder(cloud, liveFolder(cloud, workspaceId, params.folder))
    return reply.status(204).send()
  })
}

function renameFolder(cloud: Cloud, folder: FolderRow, wanted: string): void {
  // A folder's own name would count as taken in checkFolderName, so “Footage ” sent for Footage
  // has to stop here or it would end in a 409.
  if (wanted.trim() === folder.name) return
  const { workspaceId, scope, scopeId, parentId } = folder
  const name = checkFolderName(cloud, workspaceId, { scope, scopeId, folderId: parentId }, wanted)
  cloud.db.run('UPDATE folders SET name = ?, updatedAt = ? WHERE id = ?', name, cloud.now(), folder.id)
  if (folder.isBundle) renameBundle(cloud, folder.id, name)
}

function folderRecord(cloud: Cloud, folder: FolderRow) {
  const { id, name, scope, scopeId, parentId, isBundle } = folder
  // A project shares its id with its file. Once that file is deleted nothing is found, and
  // projectFileId becomes null though the folder is still a bundle.
  const project = isBundle
    ? cloud.db.get<{ id: string }>(
        'SELECT projects.id FROM projects JOIN files ON files.id = projects.id WHERE bundleId = ? AND deletedAt IS NULL',
        id,
      )
    : undefined
  return {
    id,
    name,
    scope,
    scopeId,
    parentFolderId: parentId,
    kind: isBundle ? 'video_project' : null,
    projectFileId: project?.id ?? null,
    bundleSizeBytes: isBundle ? sizeOf(cloud, id) : null,
    createdAt: new Date(folder.createdAt).toISOString(),
    updatedAt: new Date(folder.updatedAt).toISOString(),
  }
}

/**
 * Adds up the live files of the folder and all folders below it, with one query per folder. An
 * empty folder gives no rows to sum, which SQL answers with NULL, hence the coalesce to 0.
 */
function sizeOf(cloud: Cloud, folderId: string): number {
  const sizes = folderTree(cloud, folderId).map(
    id =>
      cloud.db.get<{ size: number }>(
        'SELECT coalesce(sum(size), 0) AS size FROM files WHERE folderId = ? AND deletedAt IS NULL',
        id,
      )?.size ?? 0,
  )
  return sizes.reduce((total, size) => total + size, 0)
}

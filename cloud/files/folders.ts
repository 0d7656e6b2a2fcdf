/*
 * Keeps the folder tree: finds folders, makes and moves them, and works out the place where a file
 * or folder goes. A place is a scope, a scopeId and the folder inside it, null meaning the top,
 * and names are compared within one place among folders that aren't deleted. The name checks run
 * apart from the writing, so whoever calls addFolder must have settled the name first. Lookups by
 * id or name ask for the workspace too, but folderTree and filesIn take bare ids and rely on the
 * caller having looked them up.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import type { FileRow, Place } from './records'

/**
 * A folder as stored. A null parentId means it lies at the top, a null deletedAt that it is live,
 * and isBundle is 0 or 1. Times are in milliseconds.
 */
export interface FolderRow {
  id: string
  workspaceId: string
  scope: string
  scopeId: string | null
  parentId: string | null
  name: string
  /** Holds one video project with its media. */
  isBundle: number
  createdAt: number
  updatedAt: number
  deletedAt: number | null
}

/**
 * Gives undefined for a deleted folder and for one of another workspace alike; liveFolder turns
 * that into a 404.
 */
export function findFolder(cloud: Cloud, workspaceId: string, id: string): FolderRow | undefined {
  return cloud.db.get(
    'SELECT * FROM folders WHERE id = ? AND workspaceId = ? AND deletedAt IS NULL',
    id,
    workspaceId,
  )
}

export function liveFolder(cloud: Cloud, workspaceId: string, id: string): FolderRow {
  const folder = findFolder(cloud, workspaceId, id)
  if (!folder) throw new Refusal(404, 'That folder no longer exists.')
  return folder
}

/** Names tell folders apart, since clients address them by path. */
export function folderNamed(
  cloud: Cloud,
  workspaceId: string,
  place: Place,
  name: string,
): FolderRow | undefined {
  // scopeId and parentId may be null, and in SQL “= NULL” matches nothing. With IS, folders at the
  // top are compared with each other too.
  return cloud.db.get(
    `SELECT * FROM folders WHERE workspaceId = ? AND scope = ? AND scopeId IS ? AND parentId IS ?
     AND name = ? AND deletedAt IS NULL`,
    workspaceId,
    place.scope,
    place.scopeId,
    place.folderId,
    name,
  )
}

/**
 * Returns the trimmed name, which is the one to store: “ A ” is checked as “A” and would slip past
 * later checks if it were saved with its spaces.
 */
export function checkFolderName(cloud: Cloud, workspaceId: string, place: Place, given: string): string {
  const name = given.trim()
  if (!name) throw new Refusal(422, 'Give the folder a name.')
  if (name.includes('/')) throw new Refusal(422, 'A folder’s name can’t contain “/”.')
  if (folderNamed(cloud, workspaceId, place, name))
    throw new Refusal(409, `There is already a folder called “${name}” here.`)
  return name
}

/** The name itself or, when it is taken, the first free one with a number behind it. */
export function freeFolderName(
  cloud: Cloud,
  workspaceId: string,
  place: Place,
  wanted: string,
  except?: string,
) {
  // A slash would split the name in a path, so “A/B” becomes “A-B”. A name of nothing but spaces
  // falls back to the fixed one.
  const base = wanted.trim().replaceAll('/', '-').slice(0, 200) || 'Untitled video'
  // With “Trip” and “Trip 2” taken this ends at “Trip 3”. The folder given as except doesn't block
  // its own name.
  for (let number = 1; ; number++) {
    const name = number === 1 ? base : `${base} ${number}`
    const taken = folderNamed(cloud, workspaceId, place, name)
    if (!taken || taken.id === except) return name
  }
}

export function addFolder(
  cloud: Cloud,
  workspaceId: string,
  place: Place,
  name: string,
  isBundle = false,
): FolderRow {
  const id = crypto.randomUUID()
  const now = cloud.now()
  const { scope, scopeId, folderId: parentId } = place
  cloud.db.insert('folders', {
    id,
    workspaceId,
    scope,
    scopeId,
    parentId,
    name,
    isBundle: Number(isBundle),
    createdAt: now,
    updatedAt: now,
  })
  // Read back from the database, so the caller gets the full row including deletedAt.
  return liveFolder(cloud, workspaceId, id)
}

export interface WantedPlace {
  scope?: string | null
  scopeId?: string | null
  folderId?: string | null
  folderPath?: string | null
}

/** Where a new file goes: into a folder by its id, or by its path, whose missing folders are made. */
export function placeFor(cloud: Cloud, workspaceId: string, wanted: WantedPlace): Place {
  // An id wins over everything else: the folder's own scope applies, and a path sent along is
  // ignored.
  if (wanted.folderId) {
    const { id, scope, scopeId } = liveFolder(cloud, workspaceId, wanted.folderId)
    return { scope, scopeId, folderId: id }
  }
  const place: Place = { scope: wanted.scope || 'org', scopeId: wanted.scopeId || null, folderId: null }
  // Empty steps are dropped, so “/Footage//Day 1/” leads to Footage and Day 1. No path at all
  // leaves the place at the top.
  const names = (wanted.folderPath ?? '').split('/').map(name => name.trim())
  for (const name of names.filter(Boolean)) {
    const folder = folderNamed(cloud, workspaceId, place, name) ?? addFolder(cloud, workspaceId, place, name)
    // The place moves down one level, so the next name is looked up, or made, inside this folder.
    place.folderId = folder.id
  }
  return place
}

export function moveFolder(cloud: Cloud, folder: FolderRow, parentId: string | null): void {
  // Needed for more than speed: in its own place an ordinary folder would find its own name taken
  // and be refused.
  if (folder.parentId === parentId) return
  const { workspaceId, scope, scopeId } = folder
  if (parentId !== null) {
    liveFolder(cloud, workspaceId, parentId)
    // The tree includes the folder itself, so this covers both moving it into itself and into a
    // folder further down. Either would cut the whole branch off from the top.
    if (folderTree(cloud, folder.id).includes(parentId))
      throw new Refusal(422, 'A folder can’t be moved into itself.')
  }
  const place = { scope, scopeId, folderId: parentId }
  // When the name is taken at the new place, a bundle gets a number behind it, while an ordinary
  // folder is refused with a 409.
  const name = folder.isBundle
    ? freeFolderName(cloud, workspaceId, place, folder.name)
    : checkFolderName(cloud, workspaceId, place, folder.name)
  cloud.db.run(
    'UPDATE folders SET parentId = ?, name = ?, updatedAt = ? WHERE id = ?',
    parentId,
    name,
    cloud.now(),
    folder.id,
  )
}

/** The ids of a folder and all folders below it. */
export function folderTree(cloud: Cloud, id: string): string[] {
  // UNION drops ids already found, so the search ends in any case. Deleted folders are not
  // filtered out, so callers have to check deletedAt on what they read with these ids.
  const rows = cloud.db.all<{ id: string }>(
    `WITH RECURSIVE tree (id) AS (
       SELECT ? UNION SELECT folders.id FROM folders JOIN tree ON parentId = tree.id
     ) SELECT id FROM tree`,
    id,
  )
  return rows.map(row => row.id)
}

/**
 * Looks only directly inside the folders given; pass the result of folderTree to reach everything
 * below one.
 */
export function filesIn(cloud: Cloud, folderIds: string[]): FileRow[] {
  return folderIds.flatMap(id =>
    cloud.db.all<FileRow>('SELECT * FROM files WHERE folderId = ? AND deletedAt IS NULL', id),
  )
}

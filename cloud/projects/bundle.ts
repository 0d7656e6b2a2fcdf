import type { Cloud } from '../cloud'
import { bundleOf } from '../files/bin'
import { freeFolderName, moveFolder } from '../files/folders'
import type { FileRow } from '../files/records'

// A project lives in a folder of its own, the bundle, together with the media uploaded for it. Clients
// sometimes name the project's file and sometimes its folder; both always move and change names together.

export const projectFileName = (name: string): string => `${name}.tmvx`

/** False when the file is no project with a bundle. */
export function moveProject(cloud: Cloud, file: FileRow, folderId: string | null): boolean {
  const bundle = bundleOf(cloud, file.workspaceId, file.id)
  if (!bundle) return false
  if (folderId !== bundle.id) moveFolder(cloud, bundle, folderId)
  return true
}

/** False when the file is no project. */
export function renameProject(cloud: Cloud, file: FileRow, displayName: string): boolean {
  if (!cloud.db.get('SELECT 1 FROM projects WHERE id = ?', file.id)) return false
  const wanted = displayName.trim().replace(/\.(tmvx|tvpx)$/i, '') || 'Untitled video'
  const bundle = bundleOf(cloud, file.workspaceId, file.id)
  if (bundle) {
    const { workspaceId, scope, scopeId, parentId } = bundle
    const name = freeFolderName(cloud, workspaceId, { scope, scopeId, folderId: parentId }, wanted, bundle.id)
    cloud.db.run('UPDATE folders SET name = ?, updatedAt = ? WHERE id = ?', name, cloud.now(), bundle.id)
  }
  nameProject(cloud, file.id, wanted)
  return true
}

/** After its folder was given another name. */
export function renameBundle(cloud: Cloud, bundleId: string, name: string): void {
  const project = cloud.db.get<{ id: string }>('SELECT id FROM projects WHERE bundleId = ?', bundleId)
  if (project) nameProject(cloud, project.id, name)
}

function nameProject(cloud: Cloud, id: string, name: string): void {
  cloud.db.run('UPDATE projects SET name = ? WHERE id = ?', name, id)
  cloud.db.run('UPDATE files SET displayName = ? WHERE id = ?', projectFileName(name), id)
}

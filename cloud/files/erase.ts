import type { Cloud } from '../cloud'
import type { FileRow } from './records'

/** Deletes files for good: first what is known of them, then the bytes, so that no record points at nothing. */
export function eraseFiles(cloud: Cloud, files: Pick<FileRow, 'id' | 'blob'>[]): void {
  cloud.db.atOnce(() => {
    for (const { id } of files) cloud.db.run('DELETE FROM files WHERE id = ?', id)
  })
  cloud.blobs.remove(files.map(file => file.blob))
}

/** Empties a workspace's recycle bin of everything that was put there before the given time. */
export function eraseBinned(cloud: Cloud, workspaceId: string, before = Infinity): void {
  const latest = Math.min(before, Number.MAX_SAFE_INTEGER)
  const files = cloud.db.all<FileRow>(
    'SELECT id, blob FROM files WHERE workspaceId = ? AND deletedAt < ?',
    workspaceId,
    latest,
  )
  eraseFiles(cloud, files)
  cloud.db.run(
    `DELETE FROM folders WHERE workspaceId = ? AND deletedAt < ?
     AND id NOT IN (SELECT folderId FROM files WHERE folderId IS NOT NULL)`,
    workspaceId,
    latest,
  )
}

export function eraseWorkspace(cloud: Cloud, workspaceId: string): void {
  const files = cloud.db.all<FileRow>('SELECT id, blob FROM files WHERE workspaceId = ?', workspaceId)
  const templateMedia = cloud.db.all<{ blob: string }>(
    'SELECT blob FROM templateMedia JOIN templates ON templates.id = templateId WHERE workspaceId = ?',
    workspaceId,
  )
  const uploads = cloud.db.all<{ id: string }>('SELECT id FROM uploads WHERE workspaceId = ?', workspaceId)
  cloud.db.run('DELETE FROM workspaces WHERE id = ?', workspaceId)
  cloud.blobs.remove([...files, ...templateMedia].map(({ blob }) => blob))
  for (const { id } of uploads) cloud.blobs.dropUpload(id)
}

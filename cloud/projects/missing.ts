import type { Cloud } from '../cloud'
import type { FileRow } from '../files/records'

interface AbsentProjects {
  /** This cloud lost them: it is younger than they are, or its data had to be restored. */
  missing: string[]
  /** Somebody deleted them. */
  deleted: string[]
}

/** Of the projects that a device keeps, those that aren't here any more. */
export function absentProjects(
  cloud: Cloud,
  workspaceId: string,
  kept: { id: string; savedAtMs: number }[],
): AbsentProjects {
  const { bornAtMs } = cloud.db.get<{ bornAtMs: number | null }>(
    'SELECT MIN(createdAt) AS bornAtMs FROM accounts',
  ) ?? { bornAtMs: null }
  const isOlder = (savedAtMs: number) => bornAtMs !== null && savedAtMs < bornAtMs
  const absent: AbsentProjects = { missing: [], deleted: [] }
  for (const { id, savedAtMs } of kept) {
    const file = cloud.db.get<FileRow>('SELECT * FROM files WHERE id = ?', id)
    if (file && (file.deletedAt === null || file.workspaceId !== workspaceId)) continue
    const isLost = !file && (cloud.notice !== null || isOlder(savedAtMs))
    absent[isLost ? 'missing' : 'deleted'].push(id)
  }
  return absent
}

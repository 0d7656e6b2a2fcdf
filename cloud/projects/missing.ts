import type { Cloud } from '../cloud'

/**
 * Of the projects that a device keeps, those that this cloud lost: it doesn't know them, and either it is younger
 * than they are or its data had to be restored. What a person deleted here is not among them.
 */
export function missingProjects(cloud: Cloud, kept: { id: string; savedAtMs: number }[]): string[] {
  const { bornAtMs } = cloud.db.get<{ bornAtMs: number | null }>(
    'SELECT MIN(createdAt) AS bornAtMs FROM accounts',
  ) ?? { bornAtMs: null }
  const isKnown = (id: string) => cloud.db.get('SELECT 1 FROM files WHERE id = ?', id) !== undefined
  const isOlder = (savedAtMs: number) => bornAtMs !== null && savedAtMs < bornAtMs
  return kept
    .filter(({ id, savedAtMs }) => !isKnown(id) && (cloud.notice !== null || isOlder(savedAtMs)))
    .map(({ id }) => id)
}

import type { Cloud } from './cloud'
import { eraseBinned } from './files/erase'
import { dropUpload } from './files/largeUploads'

const dayMs = 24 * 3_600_000

/** Removes what has outlived its promised time. */
export function tidy(cloud: Cloud): void {
  const now = cloud.now()
  for (const { id } of cloud.db.all<{ id: string }>('SELECT id FROM workspaces'))
    eraseBinned(cloud, id, now - 30 * dayMs)
  for (const { id } of cloud.db.all<{ id: string }>(
    'SELECT id FROM uploads WHERE createdAt < ?',
    now - 7 * dayMs,
  ))
    dropUpload(cloud, id)
  cloud.db.run('DELETE FROM sessions WHERE expiresAt < ?', now)
  cloud.db.run('DELETE FROM refreshTokens WHERE spentAt < ?', now - 30 * dayMs)
  cloud.db.run('DELETE FROM codes WHERE expiresAt < ?', now)
  cloud.db.run('DELETE FROM challenges WHERE expiresAt < ?', now)
}

/** Tidies now and every few hours; answers how to stop. */
export function keepTidy(cloud: Cloud): () => void {
  tidy(cloud)
  const timer = setInterval(() => tidy(cloud), dayMs / 4).unref()
  return () => clearInterval(timer)
}

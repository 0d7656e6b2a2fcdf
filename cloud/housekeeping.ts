import { forgetOldTries } from './accounts/tries'
import type { Cloud } from './cloud'
import { eraseBinned } from './files/erase'
import { dropUpload } from './files/largeUploads'
import { copyDatabase } from './openDatabase'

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
  cloud.db.run('DELETE FROM finishedWork WHERE createdAt < ?', now - 30 * dayMs)
  cloud.db.run('DELETE FROM sessions WHERE expiresAt < ?', now)
  cloud.db.run('DELETE FROM refreshTokens WHERE spentAt < ?', now - 30 * dayMs)
  cloud.db.run('DELETE FROM codes WHERE expiresAt < ?', now)
  forgetOldTries(cloud)
  cloud.db.run('DELETE FROM challenges WHERE expiresAt < ?', now)
}

const copyEveryMs = 5 * 60_000

/** Copies the database now and whenever it has changed for a while; answers how to stop, with a last copy. */
export function keepCopies({ db, print }: Cloud, path: string): () => Promise<void> {
  let copied = -1
  let copying = Promise.resolve()
  const copy = () =>
    (copying = copying.then(async () => {
      const { changes } = db
      if (changes === copied) return
      await copyDatabase(db, path).then(
        () => (copied = changes),
        error => print(`The copy of the cloud’s data could not be written: ${String(error)}`),
      )
    }))
  void copy()
  const timer = setInterval(copy, copyEveryMs).unref()
  return () => {
    clearInterval(timer)
    return copy()
  }
}

/** Tidies now and every few hours; answers how to stop. */
export function keepTidy(cloud: Cloud): () => void {
  tidy(cloud)
  const timer = setInterval(() => tidy(cloud), dayMs / 4).unref()
  return () => clearInterval(timer)
}

import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'

const spanMs = 15 * 60_000

const limits = {
  password: { most: 10, sentence: 'Too many wrong passwords. Wait 15 minutes or reset your password.' },
  /** The second step of signing in, over all sign-ins. */
  factor: { most: 10, sentence: 'Too many wrong codes. Wait 15 minutes and sign in again.' },
  /** Codes sent by mail or to a phone, over all that were sent. */
  code: { most: 15, sentence: 'Too many wrong codes. Wait 15 minutes and ask for a new one.' },
}
type Secret = keyof typeof limits

/** Counts a try at an account before it is judged, so that many sent at once count too; throws after too many. */
export function countTry(cloud: Cloud, accountId: string, secret: Secret): void {
  const { most, sentence } = limits[secret]
  const since = cloud.now() - spanMs
  const row = cloud.db.get<{ tries: number }>(
    'SELECT count(*) AS tries FROM tries WHERE accountId = ? AND secret = ? AND triedAt > ?',
    accountId,
    secret,
    since,
  )
  if ((row?.tries ?? 0) >= most) throw new Refusal(429, sentence)
  cloud.db.insert('tries', { accountId, secret, triedAt: cloud.now() })
}

/** For whoever has shown that they know it. */
export function forgiveTries(cloud: Cloud, accountId: string, secret: Secret): void {
  cloud.db.run('DELETE FROM tries WHERE accountId = ? AND secret = ?', accountId, secret)
}

export function forgetOldTries(cloud: Cloud): void {
  cloud.db.run('DELETE FROM tries WHERE triedAt <= ?', cloud.now() - spanMs)
}

/*
 * Keeps a signed-in device as a sessions row with a chain of refresh tokens, and turns tokens back
 * into callers. A completed sign-in opens the session and gets a signed access token and a random
 * refresh token. Renewing spends the refresh token, moves the session's end forward and issues the
 * next pair. Access tokens aren't stored: they need a good signature, an expiry still ahead and a
 * live session row, so deleting that row cuts them off at once.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { digestOf, randomToken } from '../secrets'
import { type AccountRow, accountById, profileOf, workspacesOf } from './records'
import type { Device } from './device'

const accessMs = 30 * 60_000
/**
 * Counted from the last renewal and not from the sign-in, since renewSession writes a new
 * expiresAt.
 */
const sessionMs = 90 * 24 * 3_600_000

interface Tokens {
  accessToken: string
  refreshToken: string
}

export interface Caller {
  accountId: string
  sessionId: string
}

interface RefreshRow {
  sessionId: string
  accountId: string
  spentAt: number | null
}

function openSession(cloud: Cloud, accountId: string, device: Device): Tokens {
  const id = crypto.randomUUID()
  const now = cloud.now()
  return cloud.db.atOnce(() => {
    const { deviceHash } = device
    cloud.db.insert('sessions', { id, accountId, deviceHash, createdAt: now, expiresAt: now + sessionMs })
    noteSignIn(cloud, accountId, 'login', device)
    // The session row is already in, as the refresh token refers to it by id. null starts the
    // chain: this token replaces no other.
    return issueTokens(cloud, id, null)
  })
}

/** What a completed sign-in answers. */
export function signedIn(cloud: Cloud, account: AccountRow, device: Device) {
  return {
    ...openSession(cloud, account.id, device),
    user: profileOf(cloud, account),
    organizations: workspacesOf(cloud, account.id),
  }
}

/**
 * Exchanges a refresh token for the next one. A spent token still works while none of its successors was
 * ever used, since the answer that carried them may have been lost; after that it can only be a copy in
 * wrong hands, and the session ends for both.
 */
export function renewSession(cloud: Cloud, refreshToken: string) {
  const hash = digestOf(refreshToken)
  const renewed = cloud.db.atOnce(() => {
    // The join drops tokens whose session was deleted or has expired, so they are answered like
    // tokens that never existed.
    const token = cloud.db.get<RefreshRow>(
      `SELECT sessionId, accountId, spentAt FROM refreshTokens JOIN sessions ON id = sessionId
       WHERE hash = ? AND expiresAt > ?`,
      hash,
      cloud.now(),
    )
    if (!token) return null
    // Used means exchanged in turn. If A was exchanged twice, giving B and C, A works again while
    // both are unspent; once B or C has been exchanged, another A ends the session.
    const successorUsed = cloud.db.get(
      'SELECT 1 FROM refreshTokens WHERE replaces = ? AND spentAt IS NOT NULL',
      hash,
    )
    if (token.spentAt !== null && successorUsed) {
      endSession(cloud, token.accountId, token.sessionId)
      // Returns null instead of throwing, so the callback ends normally with the deletion made;
      // the 401 follows after atOnce.
      return null
    }
    cloud.db.run('UPDATE refreshTokens SET spentAt = ? WHERE hash = ?', cloud.now(), hash)
    cloud.db.run('UPDATE sessions SET expiresAt = ? WHERE id = ?', cloud.now() + sessionMs, token.sessionId)
    return { accountId: token.accountId, ...issueTokens(cloud, token.sessionId, hash) }
  })
  const account = renewed && accountById(cloud, renewed.accountId)
  if (!renewed || !account) throw new Refusal(401, 'Your session has ended. Please sign in again.')
  const { accessToken, refreshToken: next } = renewed
  return { accessToken, refreshToken: next, user: profileOf(cloud, account) }
}

/**
 * Stores only the digest, so the readable refresh token exists just in the answer. The expiry is
 * part of what is signed: issued at 1,000,000 ms, the access token carries 2,800,000.
 */
function issueTokens(cloud: Cloud, sessionId: string, replaces: string | null): Tokens {
  const refreshToken = randomToken()
  cloud.db.insert('refreshTokens', { hash: digestOf(refreshToken), sessionId, replaces })
  const expiresAt = cloud.now() + accessMs
  const signature = cloud.signer.sign('access', sessionId, expiresAt)
  return { accessToken: `${sessionId}.${expiresAt}.${signature}`, refreshToken }
}

/** Who an access token speaks for; null once it or its session has ended. */
export function callerOf(cloud: Cloud, accessToken: string): Caller | null {
  // Missing parts become empty strings, so a malformed token still goes through the signature
  // check.
  const [sessionId = '', expiresAt = '', signature = ''] = accessToken.split('.')
  if (!cloud.signer.holds(signature, 'access', sessionId, Number(expiresAt))) return null
  if (Number(expiresAt) <= cloud.now()) return null
  return sessionCaller(cloud, sessionId)
}

export function sessionCaller(cloud: Cloud, sessionId: string): Caller | null {
  const session = cloud.db.get<{ accountId: string }>(
    'SELECT accountId FROM sessions WHERE id = ? AND expiresAt > ?',
    sessionId,
    cloud.now(),
  )
  return session ? { accountId: session.accountId, sessionId } : null
}

/** Has the person's devices ask whether they are still signed in. It goes out first: ended sessions hear nothing. */
export function announceEndings(cloud: Cloud, accountId: string): void {
  cloud.channels.publish(`account/${accountId}/sessions`, { type: 'session:ended' })
}

/**
 * The accountId condition keeps a session id of another account from deleting anything.
 */
export function endSession(cloud: Cloud, accountId: string, sessionId: string): void {
  announceEndings(cloud, accountId)
  cloud.db.run('DELETE FROM sessions WHERE id = ? AND accountId = ?', sessionId, accountId)
}

export function endOtherSessions(cloud: Cloud, caller: Caller): void {
  announceEndings(cloud, caller.accountId)
  cloud.db.run('DELETE FROM sessions WHERE accountId = ? AND id <> ?', caller.accountId, caller.sessionId)
}

type SignInEvent = 'login' | 'login_failed' | 'login_locked' | 'mfa_failed' | 'password_reset'

export function noteSignIn(cloud: Cloud, accountId: string, eventType: SignInEvent, device: Device): void {
  cloud.db.insert('signIns', {
    id: crypto.randomUUID(),
    accountId,
    eventType,
    createdAt: cloud.now(),
    ...device,
  })
}

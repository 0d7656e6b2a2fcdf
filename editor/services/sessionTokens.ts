import type { AccountUser, AuthHeaders } from './editorShell'
import { pause } from './pause'
import { withLock } from './project/pageLocks'
import { withoutTrailingSlashes } from './requestHeaders'
import { editorStorage, storedJson } from './storage'

/**
 * The tokens of the package's own session. The access token lives only in memory; the refresh token is stored,
 * so that a restart resumes the session. The server replaces it at every refresh, and all windows share the
 * stored one: whoever is about to use or overwrite it looks first whether another window has renewed it.
 */
interface SessionTokens {
  accessToken: string | null
  /** When the access token is taken to end, by our own clock. */
  accessExpiresAt: number
  refreshToken: string | null
  user: AccountUser | null
  orgId: string | null
}

type StoredSession = Pick<SessionTokens, 'refreshToken' | 'user' | 'orgId'> & { refreshToken: string }

interface RefreshAnswer {
  accessToken?: string
  refreshToken?: string
  user?: AccountUser
}

const accessLifetimeMs = 28 * 60_000
const refreshLeadMs = 60_000
const shortestTimerMs = 5_000
const quietAfterFailureMs = 3_000
const refreshTimeoutMs = 20_000
/** How long a renewed token may take from another window to this one. */
const otherWindowMs = 1_000

const signedOut = (): SessionTokens => ({
  accessToken: null,
  accessExpiresAt: 0,
  refreshToken: null,
  user: null,
  orgId: null,
})

let tokens = signedOut()
let apiBase = ''
let storageKey = 'tovu-mallo-session'
/** Rises when a session ends, so that an answer to its last refresh is ignored. */
let generation = 0
let runningRefresh: Promise<string | null> | null = null
let failedAt = 0
let timer: ReturnType<typeof setTimeout> | undefined
const expiryListeners = new Set<(wasSignedOut: boolean) => void>()

export function configureTokenModule(config: { apiBase: string; storageKey?: string }): void {
  apiBase = withoutTrailingSlashes(config.apiBase)
  storageKey = config.storageKey || 'tovu-mallo-session'
}

// ---- The session ----

export function storeSession(session: {
  accessToken: string
  refreshToken: string
  user?: AccountUser | null
  orgId?: string | null
}): void {
  tokens = {
    accessToken: session.accessToken,
    accessExpiresAt: Date.now() + accessLifetimeMs,
    refreshToken: session.refreshToken,
    user: session.user ?? tokens.user,
    orgId: session.orgId ?? tokens.orgId,
  }
  failedAt = 0
  persistSession()
  scheduleTokenRefresh()
}

export function setSessionOrg(orgId: string | null): void {
  if (tokens.refreshToken) adoptStoredToken()
  tokens.orgId = orgId
  persistSession()
}

/** Takes up the stored session, without an access token yet; false when there is none. */
export function loadStoredSession(): boolean {
  const stored = readStoredSession()
  if (!stored) return false
  tokens = {
    ...signedOut(),
    refreshToken: stored.refreshToken,
    user: stored.user ?? null,
    orgId: stored.orgId ?? null,
  }
  return true
}

export const currentSessionUser = () => tokens.user
export const currentSessionOrgId = () => tokens.orgId

/** The refresh token to hand in at sign-out: the newest one that any window has. */
export function latestRefreshToken(): string | null {
  if (tokens.refreshToken) adoptStoredToken()
  return tokens.refreshToken
}

/** Forgets this window's session; a stored one that another window has renewed since stays. */
export function clearSession({ expired = false } = {}): void {
  const stored = readStoredSession()
  const isOurs = stored?.refreshToken === tokens.refreshToken
  generation += 1
  runningRefresh = null
  clearTimeout(timer)
  tokens = signedOut()
  if (isOurs) persistSession()
  if (expired) for (const listener of [...expiryListeners]) listener(stored === null)
}

/** The listener hears whether another window signed the person out. */
export function onSessionExpired(listener: (wasSignedOut: boolean) => void): () => void {
  expiryListeners.add(listener)
  return () => void expiryListeners.delete(listener)
}

// ---- Access tokens ----

/** A token good for at least another minute, or null. */
const heldAccessToken = () =>
  Date.now() < tokens.accessExpiresAt - refreshLeadMs ? tokens.accessToken : null

export async function validAccessToken(): Promise<string | null> {
  if (!tokens.refreshToken) return null
  return heldAccessToken() ?? refreshSingleFlight()
}

export async function authHeaders(): Promise<AuthHeaders> {
  return bearer(await validAccessToken()) ?? {}
}

/** As `authHeaders`, but at once; null when that would take a refresh. */
export const syncAuthHeaders = (): AuthHeaders | null => bearer(heldAccessToken())

const bearer = (token: string | null) => (token ? { Authorization: `Bearer ${token}` } : null)

// ---- Refresh ----

/** A new access token, or null; callers at the same time share one request. */
export function refreshSingleFlight(): Promise<string | null> {
  if (runningRefresh) return runningRefresh
  if (Date.now() - failedAt < quietAfterFailureMs) return Promise.resolve(null)
  const startedIn = generation
  // Windows that wake together would otherwise all send the same token, of which only the first is good.
  const refresh = withLock(`${storageKey}-refresh`, () => refreshAccessToken(startedIn)).finally(() => {
    if (runningRefresh === refresh) runningRefresh = null
  })
  runningRefresh = refresh
  return refresh
}

async function refreshAccessToken(startedIn: number, isRepeat = false): Promise<string | null> {
  if (startedIn !== generation) return null
  adoptStoredToken()
  const sent = tokens.refreshToken
  if (!sent) return null
  try {
    const answer = await fetch(`${apiBase}/auth/refresh`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify({ refreshToken: sent }),
      signal: AbortSignal.timeout(refreshTimeoutMs),
    })
    if (startedIn !== generation) return null
    if (answer.status === 401 || answer.status === 403) {
      if (!isRepeat && (await renewedElsewhere(sent))) return await refreshAccessToken(startedIn, true)
      if (startedIn === generation) clearSession({ expired: true })
      return null
    }
    const body = answer.ok ? ((await answer.json()) as RefreshAnswer | null) : null
    if (startedIn !== generation) return null
    if (body?.accessToken && body.refreshToken) {
      storeSession({ accessToken: body.accessToken, refreshToken: body.refreshToken, user: body.user })
      return body.accessToken
    }
  } catch {
    // no answer in time, or an unreadable one: the session stays, and is tried again later
  }
  if (startedIn === generation) failedAt = Date.now()
  return null
}

/** Whether the stored token is, or shortly becomes, another than the one just refused. */
async function renewedElsewhere(refused: string): Promise<boolean> {
  const until = Date.now() + otherWindowMs
  for (;;) {
    const stored = readStoredSession()
    if (!stored) return false
    if (stored.refreshToken !== refused) return true
    if (Date.now() >= until) return false
    await pause(50)
  }
}

/** Renews the access token shortly before it ends, for as long as the page lives. */
export function scheduleTokenRefresh(): void {
  clearTimeout(timer)
  if (!tokens.refreshToken) return
  const delayMs = Math.max(shortestTimerMs, tokens.accessExpiresAt - refreshLeadMs - Date.now())
  timer = setTimeout(() => {
    if (tokens.refreshToken) void refreshSingleFlight()
  }, delayMs)
}

// ---- Storage ----

function persistSession(): void {
  const { refreshToken, orgId, user } = tokens
  try {
    editorStorage().set(storageKey, refreshToken ? JSON.stringify({ refreshToken, orgId, user }) : '')
  } catch {
    // the session still holds for this page
  }
}

function readStoredSession(): StoredSession | null {
  const stored = storedJson(editorStorage(), storageKey) as Partial<StoredSession> | null
  return stored?.refreshToken ? (stored as StoredSession) : null
}

function adoptStoredToken(): void {
  const stored = readStoredSession()
  if (stored && isSamePerson(stored.user, tokens.user)) tokens.refreshToken = stored.refreshToken
}

/** Another window may have signed in as somebody else since. */
function isSamePerson(a: AccountUser | null, b: AccountUser | null): boolean {
  return !a?.email || !b?.email || a.email === b.email
}

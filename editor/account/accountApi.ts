import { ApiHandler } from '../services/apiHandler'
import { apiPath } from '../services/apiPath'
import type { ApiResponse } from '../services/apiResponse'
import type { MfaMethod } from '../services/accountSession'
import type { AccountUser } from '../services/editorShell'

/** The signed-in person as the server describes them. */
export interface AccountProfile extends AccountUser {
  phone?: string | null
  avatarUrl?: string | null
  /** False for the owner of a machine who has not set one; other servers don't say. */
  hasPassword?: boolean
}

export interface AccountSession {
  id: string
  /** Names the device, as in the sign-in history. */
  deviceHash?: string | null
  createdAt?: string
  expiresAt?: string
  isCurrent: boolean
}

export interface LoginHistoryEntry {
  id: string
  success: boolean
  /** Such as "login_failed", "login_locked" or "mfa_failed". */
  eventType?: string
  createdAt?: string
  deviceName?: string | null
  deviceHash?: string | null
  ipAddress?: string | null
  location?: string | null
}

interface Listed<T> {
  data: T[]
  meta?: { total?: number }
}

export interface MfaStatus {
  enabled: boolean
  availableMethods: MfaMethod[]
  defaultMethod: MfaMethod | null
}

type Answer<T> = Promise<ApiResponse<T>>

interface SessionsBody {
  sessions?: Omit<AccountSession, 'isCurrent'>[]
  currentSessionId?: string
  meta?: Listed<unknown>['meta']
}

/** Pages of a list come as {data, meta} and stay whole; anything else may come wrapped in `data`. */
export function unwrapAccountResponse(body: unknown): unknown {
  const isWrapped = typeof body === 'object' && body !== null && 'data' in body && !('meta' in body)
  return isWrapped ? body.data : body
}

async function unwrapped<T>(request: Answer<unknown>): Answer<T> {
  const answer = await request
  return { ...answer, data: unwrapAccountResponse(answer.data) as T | null }
}

const pageOf = (page: number, limit: number) => `?page=${page}&limit=${limit}`

/** The signed-in person's own account. */
export const AccountApi = {
  getProfile: () => unwrapped<AccountProfile>(ApiHandler.get('/account/profile')),

  updateProfile: (fields: Partial<Pick<AccountProfile, 'firstName' | 'lastName' | 'phone' | 'avatarUrl'>>) =>
    unwrapped<AccountProfile>(ApiHandler.patch('/account/profile', fields)),

  changePassword: (body: { currentPassword: string; password: string; passwordConfirmation: string }) =>
    ApiHandler.post('/account/change-password', body),

  getLoginHistory: (page = 1, limit = 10) =>
    unwrapped<Listed<LoginHistoryEntry>>(ApiHandler.get(`/account/login-history${pageOf(page, limit)}`)),

  async getSessions(page = 1, limit = 10): Answer<Listed<AccountSession>> {
    const answer = await unwrapped<SessionsBody>(ApiHandler.get(`/account/sessions${pageOf(page, limit)}`))
    if (!answer.data) return { ...answer, data: null }
    const { sessions = [], currentSessionId, meta } = answer.data
    const data = sessions.map(({ id, deviceHash, createdAt, expiresAt }) => ({
      id,
      deviceHash,
      createdAt,
      expiresAt,
      isCurrent: id === currentSessionId,
    }))
    return { data: { meta, data }, status: answer.status, error: null }
  },

  revokeSession: (id: string) => ApiHandler.delete(apiPath`/account/sessions/${id}`),
  revokeAllSessions: () => ApiHandler.delete('/account/sessions'),
  /** With credentials, since only then does the browser heed the order to empty its cache. */
  deleteAccount: (body: { password: string }) =>
    ApiHandler.post('/account/delete', body, { credentials: 'include' }),
}

/** The second step of signing in. */
export const MfaApi = {
  status: () => unwrapped<MfaStatus>(ApiHandler.get('/auth/mfa/status')),
  setupTotp: () => unwrapped<{ secret: string; otpAuthUrl: string }>(ApiHandler.post('/auth/mfa/setup-totp')),
  verifyTotp: (code: string) => ApiHandler.post('/auth/mfa/verify-totp', { code }),
  setupSms: (phone: string) => ApiHandler.post('/auth/mfa/setup-sms', { phone }),
  verifySms: (code: string) => ApiHandler.post('/auth/mfa/verify-sms', { code }),
  setupEmail: () => ApiHandler.post('/auth/mfa/setup-email'),
  setDefault: (method: MfaMethod) => ApiHandler.post('/auth/mfa/set-default', { method }),
  disable: (method: MfaMethod) => ApiHandler.post('/auth/mfa/disable', { method }),
  /** Harmless when nothing is being set up. */
  cancelSetup: () => ApiHandler.post('/auth/mfa/cancel-setup'),
}

/*
 * Sends one request to the configured server and turns the outcome into an `AuthResult`, so that
 * callers test `ok`; a failed fetch becomes a result too. `configureAuthRequests` has to come
 * first: while the base is empty, a call is refused with status 0 and nothing is sent. Once an
 * answer arrives, its version headers are noted before the body is read, and the status then
 * decides between data and an error text.
 */
import { errorIn, isSuccess, parseBody } from './apiResponse'
import { markUpdateRequired, noteVersionHeaders } from './appVersion'
import { messageOf } from './messageOf'
import { appHeaders, withoutTrailingSlashes } from './requestHeaders'

export interface AuthResult<T = unknown> {
  ok: boolean
  data: T | null
  error: string | null
  /** 0 when no answer arrived. */
  status: number
}

let apiBase = ''

export function configureAuthRequests(base: string): void {
  apiBase = withoutTrailingSlashes(base)
}

/** A request of the sign-in flow, which runs before there is a session. Posts when a body is given. */
export async function authRequest<T>(path: string, body?: object, bearer?: string): Promise<AuthResult<T>> {
  const refused = (error: string, status = 0): AuthResult<T> => ({ ok: false, data: null, error, status })
  if (!apiBase) return refused('No server configured.')

  let answer: Response
  try {
    answer = await fetch(apiBase + path, {
      method: body ? 'POST' : 'GET',
      headers: {
        Accept: 'application/json',
        ...appHeaders(),
        ...(body && { 'Content-Type': 'application/json' }),
        ...(bearer && { Authorization: `Bearer ${bearer}` }),
      },
      body: body && JSON.stringify(body),
    })
  } catch (error) {
    return refused(`Could not reach the server. ${messageOf(error)}`)
  }

  noteVersionHeaders(answer)
  const { status } = answer
  // A body that breaks off while being read counts as empty text, so the status still decides the
  // result.
  const parsed = parseBody(await answer.text().catch(() => ''))
  const fields = typeof parsed === 'object' ? (parsed as Record<string, unknown> | null) : null
  if (status === 426 && fields) markUpdateRequired(fields)
  if (isSuccess(status)) {
    // Only a body with all three names is unwrapped: `{ data: { id: 1 }, status: 200, error: null
    // }` gives `{ id: 1 }`, while `{ data: [], total: 0 }` is handed over whole.
    const isEnvelope = fields !== null && ['data', 'status', 'error'].every(name => name in fields)
    return { ok: true, data: (isEnvelope ? fields.data : fields) as T | null, error: null, status }
  }
  return refused(firstError(fields) ?? errorText(fields, status), status)
}

function firstError(body: Record<string, unknown> | null): string | null {
  const [first] = Array.isArray(body?.errors) ? body.errors : []
  return errorIn({ message: first?.message })
}

/**
 * An empty `error` falls through to the status: 503 gives the general sentence, 404 gives "Request
 * failed (404)".
 */
function errorText(body: Record<string, unknown> | null, status: number): string {
  if (typeof body?.error === 'string' && body.error) return body.error
  return status >= 500 ? 'Something went wrong. Please try again.' : `Request failed (${status})`
}

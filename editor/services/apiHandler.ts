/*
 * Sends requests to the cloud API and brings answers, failures and refusals into one `ApiResponse`
 * shape. JSON calls and uploads without progress run through `requestJson`, which notes the
 * network outcome and version headers, may refresh the session and repeat once, and only then
 * reports a lost session. Uploads with progress go through `postForm` instead and have their
 * answers read by `uploadAnswer`. Both routes share the address check and the session headers. The
 * shell and the session user are read anew for each request, so a change of either takes effect
 * with the next one.
 */
import {
  failed,
  isSuccess,
  parseApiResponse,
  refusalIn,
  reportAuthFailure,
  type ApiResponse,
} from './apiResponse'
import { markUpdateRequired, noteNetworkOutcome, noteVersionHeaders } from './appVersion'
import { currentEditorShell } from './editorShell'
import { messageOf } from './messageOf'
import { postForm } from './postForm'
import { apiUrl, appHeaders, authHeadersFor, isApiUrl } from './requestHeaders'
import { currentSessionUser, refreshSingleFlight } from './sessionTokens'

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
type Body = object | undefined
/**
 * Headers must be a plain record, because `headersOf` reads them with `Object.entries`, which
 * finds nothing in a `Headers` object.
 */
type Init = Omit<RequestInit, 'method' | 'body' | 'headers'> & { headers?: Record<string, string> }

/**
 * The one way to the cloud API. Calls answer an `ApiResponse` and reject only without an installed shell.
 * Paths are relative to the API's base; a whole web address is used as it is.
 */
export const ApiHandler = {
  get: <T>(path: string, init?: Init) => requestJson<T>('GET', path, undefined, init),
  delete: <T>(path: string, init?: Init) => requestJson<T>('DELETE', path, undefined, init),
  post: <T>(path: string, body: Body = {}, init?: Init) => requestJson<T>('POST', path, body, init),
  put: <T>(path: string, body: Body = {}, init?: Init) => requestJson<T>('PUT', path, body, init),
  patch: <T>(path: string, body: Body = {}, init?: Init) => requestJson<T>('PATCH', path, body, init),

  // A `FormData` that is passed in gets the extra fields itself, so passing it again would add
  // them twice. Only a call without `onProgress` gets the refresh and repeat of `requestJson`.
  async uploadFile<T>(
    path: string,
    file: Blob | FormData,
    fields: Record<string, string> = {},
    onProgress?: (percent: number) => void,
  ): Promise<ApiResponse<T>> {
    const form = file instanceof FormData ? file : formWith(file)
    for (const [name, value] of Object.entries(fields)) form.append(name, value)
    if (!onProgress) return requestJson('POST', path, form)
    const url = addressOf(path)
    return postForm<T>(url, await authHeadersFor(url), form, onProgress, {
      answered: uploadAnswer,
      transport: 'Upload failed',
    }).promise
  },
}

function formWith(file: Blob): FormData {
  const form = new FormData()
  form.append('file', file)
  return form
}

function addressOf(path: string): string {
  if (!currentEditorShell() && !path.startsWith('http')) {
    throw new Error('[@tovu/mallo] No shell installed — nothing knows which server to call.')
  }
  return apiUrl(path)
}

async function requestJson<T>(
  method: Method,
  path: string,
  body?: Body,
  init: Init = {},
  isRepeat = false,
): Promise<ApiResponse<T>> {
  // Stays outside the `try`, so that a missing shell rejects the call instead of looking like a
  // network failure.
  const url = addressOf(path)
  const isOurs = isApiUrl(url)
  // Taken before anything is awaited, to notice below if another person signed in while the
  // request was under way.
  const sender = currentSessionUser()?.email
  let answer: Response
  try {
    answer = await fetch(url, {
      ...init,
      method,
      headers: await headersOf(url, body, init),
      body: payloadOf(body),
    })
  } catch (error) {
    if (isOurs) noteNetworkOutcome(false)
    return failed(sendingFailure(error))
  }
  // Another host's answer says nothing about this application's version or session.
  if (!isOurs) return parseApiResponse(answer)

  noteNetworkOutcome(true)
  // Has to come before the 426 is handled: a floor that this version meets lifts the block, and
  // would undo the one just set. The 426 body is read from a clone because `parseApiResponse`
  // still needs the original.
  noteVersionHeaders(answer)
  if (answer.status === 426)
    markUpdateRequired(
      await answer
        .clone()
        .json()
        .catch(() => ({})),
    )
  // Whoever signed in since neither repeats it nor loses their session over it.
  const person = currentSessionUser()?.email
  if (sender && person && person !== sender) return parseApiResponse(answer)
  // The conditions run from left to right, so a refresh starts only for a first 401 of a session
  // kept here. The repeat builds its headers anew and so picks up the refreshed session. If the
  // refresh fails, the 401 is reported below.
  if (answer.status === 401 && !isRepeat && runsOwnSession() && (await refreshSingleFlight())) {
    return requestJson(method, path, body, init, true)
  }
  const response = await parseApiResponse<T>(answer)
  if (!response.refusal) reportAuthFailure(response.status)
  return response
}

/** Each group overrides the ones before it, however its names are written. */
async function headersOf(url: string, body: Body, init: Init): Promise<Headers> {
  // A form gets no `Content-Type` here, since `fetch` must write it together with the boundary
  // that separates the parts.
  const groups = [
    { Accept: 'application/json' },
    body && !(body instanceof FormData) ? { 'Content-Type': 'application/json' } : {},
    await authHeadersFor(url),
    isApiUrl(url) ? appHeaders() : {},
    init.headers ?? {},
  ]
  const headers = new Headers()
  for (const [name, value] of groups.flatMap(group => Object.entries(group))) headers.set(name, value)
  return headers
}

const payloadOf = (body: Body) => (!body || body instanceof FormData ? body : JSON.stringify(body))

function sendingFailure(error: unknown): string {
  // `fetch` rejects with a TypeError when the network fails.
  if (error instanceof TypeError) return 'The server can’t be reached.' // the browser's own words help nobody
  return messageOf(error)
}

/**
 * Without a shell or an `auth` setting this is false, as it is for 'token'; any other value, even
 * an empty record, makes it true.
 */
function runsOwnSession(): boolean {
  const auth = currentEditorShell()?.connection.auth
  return auth !== undefined && auth !== 'token'
}

/**
 * The refusal is looked for first, because a 403 for full storage must not be reported as a
 * missing right. Other failures show only the status, such as "Upload failed (500)", and not the
 * server's words.
 */
function uploadAnswer<T>(status: number, body: unknown): ApiResponse<T> {
  if (isSuccess(status)) return { data: body as T, status, error: null }
  const refusal = refusalIn(status, body)
  if (refusal) return { data: null, status, error: refusal.message, refusal }
  reportAuthFailure(status)
  return failed(`Upload failed (${status})`, status)
}

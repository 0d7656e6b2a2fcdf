import { currentEditorShell } from './editorShell'
import { fieldsOf } from './fieldsOf'

/** What every cloud call answers; calls never throw for an HTTP or network failure. */
export interface ApiResponse<T = unknown> {
  /** The body of a 2xx answer, null otherwise. */
  data: T | null
  /** The HTTP status; 0 when no answer arrived. */
  status: number
  /** A sentence that may be shown to a person; null on success. */
  error: string | null
  /** Set when the server refused for a limit of the workspace. */
  refusal?: ApiRefusal
  /** The whole parsed body of a failed answer, for callers that read its details. */
  body?: unknown
}

interface ApiRefusal {
  code: 'STORAGE_QUOTA_EXCEEDED'
  message: string
}

type Fields = Record<string, unknown>

export const failed = (error: string, status = 0): ApiResponse<never> => ({ data: null, status, error })

export const isSuccess = (status: number) => status >= 200 && status < 300

/** JSON where the text is JSON, else the text itself; null for an empty one. */
export function parseBody(text: string): unknown {
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** A sentence from a failed answer's body. */
export function errorIn(body: unknown): string | null {
  const { error, message } = fieldsOf(body)
  return textIn(error) ?? textIn(message)
}

/** What `error` says when the server gave no reason. */
export const unexplained = (status: number) => `Request failed (${status})`

export async function parseApiResponse<T>(answer: Response): Promise<ApiResponse<T>> {
  const body = parseBody(await answer.text().catch(() => ''))
  const { status } = answer
  if (isSuccess(status)) return { data: body as T, status, error: null }
  const refusal = refusalIn(status, body)
  const error = refusal?.message ?? errorIn(body) ?? unexplained(status)
  return { data: null, status, error, body, ...(refusal && { refusal }) }
}

/** Tells the connection of a lost session or a missing right. A refusal for a limit is neither. */
export function reportAuthFailure(status: number): void {
  if (status !== 401 && status !== 403) return
  currentEditorShell()?.connection.onAuthFailure?.(status === 401 ? 'unauthorized' : 'forbidden')
}

const quotaCode = 'STORAGE_QUOTA_EXCEEDED'

/** The server names the limit at the top of the body, in a record inside it, or as the bare error text. */
export function refusalIn(status: number, rawBody: unknown): ApiRefusal | undefined {
  if (![402, 403, 413].includes(status)) return undefined
  const body = recordIn(rawBody) ?? {}
  const nested = recordIn(body.error) ?? recordIn(body.message)
  if (body.code !== quotaCode && nested?.code !== quotaCode && body.error !== quotaCode) return undefined
  const sentences = [
    nested?.message,
    recordIn(body.error) ? null : body.error,
    recordIn(body.message) ? null : body.message,
  ]
  const message = sentences.map(textIn).find(text => text && text !== quotaCode)
  return { code: quotaCode, message: message ?? 'Your cloud storage is full.' }
}

/** A record, or a text that holds one. */
function recordIn(value: unknown): Fields | null {
  const record = typeof value === 'string' && value.startsWith('{') ? parseBody(value) : value
  return typeof record === 'object' && record !== null ? (record as Fields) : null
}

const textIn = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)

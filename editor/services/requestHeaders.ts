import { apiBaseConfig, currentEditorShell, type AuthHeaders } from './editorShell'

/** Whole web addresses are kept; anything else is a path of the API. */
export function apiUrl(path: string): string {
  return path.startsWith('http') ? path : withoutTrailingSlashes(apiBaseConfig().public.apiBase) + path
}

export const withoutTrailingSlashes = (url: string) => url.replace(/\/+$/, '')

/** Whether an address belongs to the cloud API. The session's token must reach no other origin. */
export function isApiUrl(url: string): boolean {
  const apiOrigin = originOf(apiBaseConfig().public.apiBase)
  return apiOrigin !== null && originOf(url) === apiOrigin
}

function originOf(url: string): string | null {
  try {
    return new URL(url, globalThis.location?.href).origin
  } catch {
    return null
  }
}

/** The application's identity, by which the server applies its version floor. */
export function appHeaders(): Record<string, string> {
  const app = currentEditorShell()?.app
  if (!app?.slug || !app.version) return {}
  const headers: Record<string, string> = { 'X-TOVU-App': `${app.slug}/${app.version}` }
  if (app.channel && app.channel !== 'stable') headers['X-TOVU-App-Channel'] = app.channel
  return headers
}

/** The session's headers for an address, refreshed first where that is needed. */
export async function authHeadersFor(url: string): Promise<AuthHeaders> {
  if (!isApiUrl(url)) return {}
  return (await currentEditorShell()?.connection.getAuthHeaders?.()) ?? {}
}

/** As `authHeadersFor`, for callers that can't wait: none when the connection answers with a promise. */
export function readyAuthHeaders(url: string): AuthHeaders {
  if (!isApiUrl(url)) return {}
  const headers = currentEditorShell()?.connection.getAuthHeaders?.()
  if (headers instanceof Promise) {
    headers.catch(() => undefined) // its failure is told to those who wait for it
    return {}
  }
  return headers ?? {}
}

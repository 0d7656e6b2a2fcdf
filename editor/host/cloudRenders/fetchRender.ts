import { apiUrl, authHeadersFor } from '../../services/requestHeaders'

/**
 * An object URL of a finished cloud render; null when it can't be had. It belongs to the caller: the editor's own
 * media are given back when the editor closes, and the render outlives that.
 */
export async function fetchRender(streamPath: string | null | undefined): Promise<string | null> {
  if (!streamPath) return null
  const url = apiUrl(streamPath)
  try {
    const answer = await fetch(url, { headers: await authHeadersFor(url) })
    return answer.ok ? URL.createObjectURL(await answer.blob()) : null
  } catch {
    return null
  }
}

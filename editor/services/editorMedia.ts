import { isHeicMime } from './fileKinds'
import { jpegPath } from './filesApi'
import { cachedMediaUrl, releaseMediaUrl } from './mediaCache'
import { apiUrl, isApiUrl, readyAuthHeaders } from './requestHeaders'

interface MediaInfo {
  orgId?: string | null
  fileId?: string | null
  mimeType?: string | null
}

/** What each path resolved to, for every user of the page. */
const resolved = new Map<string, Promise<string | null>>()

/** Turns the media paths of a project into addresses that the editor's elements can play. */
export function useEditorMedia() {
  return { streamToBlob, displayablePath, releaseEditorMedia }
}

/** The path of what a page can show: photos in HEIC are asked for as JPEG. */
function displayablePath(path: string, info: MediaInfo = {}): string {
  const { orgId, fileId, mimeType } = info
  return orgId && fileId && isHeicMime(mimeType) ? jpegPath(orgId, fileId) : path
}

/** Media of this device keeps its `tovu-local:` identity, which `playableUrl` turns into an address at use. */
function streamToBlob(path: string, info?: MediaInfo): Promise<string | null> {
  const shown = displayablePath(path, info)
  if (!shown || /^(blob:|data:|tovu-local:)/.test(shown)) return Promise.resolve(shown || null)
  let resolution = resolved.get(shown)
  if (!resolution) {
    resolution = fetchToPlay(apiUrl(shown))
    resolved.set(shown, resolution)
    const mine = resolution
    void mine.then(url => {
      if (url === null && resolved.get(shown) === mine) resolved.delete(shown)
    })
  }
  return resolution
}

async function fetchToPlay(url: string): Promise<string | null> {
  const isOurs = isApiUrl(url)
  try {
    return await cachedMediaUrl(url, address =>
      isOurs
        ? fetch(address, { headers: readyAuthHeaders(address) })
        : fetch(address, { mode: 'cors', credentials: 'omit' }),
    )
  } catch {
    return isOurs ? null : url
  }
}

/** Gives back every address made here; call it when the editor closes. */
function releaseEditorMedia(): void {
  for (const resolution of resolved.values()) void resolution.then(url => url && releaseMediaUrl(url))
  resolved.clear()
}

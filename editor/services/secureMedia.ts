import { currentEditorShell, type AuthHeaders } from './editorShell'
import { cachedMediaUrl, releaseMediaUrl } from './mediaCache'
import { apiUrl, readyAuthHeaders } from './requestHeaders'
import { showInWindow } from './viewerWindow'

/** Media and files of the cloud that only the signed-in person may read. */
export function useSecureMedia() {
  return {
    getSecureUrl,
    getAuthHeaders,
    downloadSecure,
    openSecure,
    fetchObjectUrl,
    revokeObjectUrl: releaseMediaUrl,
  }
}

/** A path of the API as a whole address; whole addresses are kept. */
function getSecureUrl(path?: string | null): string {
  if (!path || /^(https?|blob|data):/.test(path)) return path ?? ''
  return apiUrl(path.startsWith('/') ? path : `/${path}`)
}

/** The session's headers, for the API's own addresses only; none when they would have to be awaited. */
const getAuthHeaders = (): AuthHeaders => readyAuthHeaders(apiUrl(''))

const fetchSecure = (url: string) => fetch(url, { headers: readyAuthHeaders(url) })

async function contentOf(path?: string | null): Promise<Blob | null> {
  const url = getSecureUrl(path)
  if (!url) return null
  try {
    const answer = await fetchSecure(url)
    return answer.ok ? await answer.blob() : null
  } catch {
    return null
  }
}

/** Saves a file where the person chooses, or as the browser's download. False when nothing was saved. */
async function downloadSecure(file: { fileUrl?: string | null; fileName?: string | null }): Promise<boolean> {
  const content = await contentOf(file.fileUrl)
  return content ? saveContent(content, file.fileName || 'download').catch(() => false) : false
}

/** False when the person chose no place; rejects when it could not be written. */
export async function saveContent(content: Blob, name: string): Promise<boolean> {
  const shell = currentEditorShell()
  if (shell?.capabilities.saveFile && shell.saveFile) {
    const data = await content.arrayBuffer()
    const extension = name.split('.').pop()
    return Boolean(await shell.saveFile({ suggestedName: name, data, mimeType: content.type, extension }))
  }
  offerDownload(content, name)
  return true
}

/** The browser's own download, for hosts without a Save dialog. */
export function offerDownload(content: Blob, name: string): void {
  const url = URL.createObjectURL(content)
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), 10_000)
}

/** Shows a file in a window of its own, or saves it where a page can't show its kind. */
async function openSecure(path?: string | null, name?: string): Promise<boolean> {
  const content = await contentOf(path)
  if (!content) return false
  const fileName =
    name || decodeURIComponent(getSecureUrl(path).split(/[?#]/)[0]?.split('/').pop() ?? '') || 'file'
  return showInWindow(content, fileName) || saveContent(content, fileName).catch(() => false)
}

/** An object URL to play; empty when there is none. Give it back with `revokeObjectUrl`. */
async function fetchObjectUrl(path?: string | null): Promise<string> {
  const url = getSecureUrl(path)
  if (!url || /^(blob|data):/.test(url)) return url
  return (await cachedMediaUrl(url, fetchSecure)) ?? ''
}

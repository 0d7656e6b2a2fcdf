import { cutName } from '../../../media/fileNames'
import { mimeTypeByName } from '../../../media/formats'
import { currentEditorShell } from '../../services/editorShell'
import { playableUrl } from '../../services/mediaAddress'
import { authHeadersFor } from '../../services/requestHeaders'

export type SaveStatus = 'saved' | 'cancelled' | 'failed'

export interface Saving {
  status: SaveStatus
  /** Where the file lies now, as far as that is known. */
  path?: string
  /** Why it failed, in words for the user. */
  error?: string
}

const NAME_LENGTH = 120

export const mimeForExtension = mimeTypeByName

/** A name that every file system takes, with its extension once. */
export function deviceFileName(name: string, extension = 'mp4'): string {
  const plain = (name || 'video')
    .replace(/[/\\:*?"<>|]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
  const cleaned = cutName(plain, NAME_LENGTH)
  const suffix = `.${extension.toLowerCase()}`
  return cleaned.toLowerCase().endsWith(suffix) ? cleaned : (cleaned || 'video') + suffix
}

const FULL = 'There is not enough space. Free some, or choose another place'
const isFull = (error: string) => /ENOSPC|EDQUOT|no space/i.test(error)

/** Puts a finished file where the user wants it. Never rejects. */
export async function saveVideoToDevice(
  url: string | null | undefined,
  name: string,
  extension = 'mp4',
): Promise<Saving> {
  if (!url) return { status: 'failed' }
  const suggestedName = deviceFileName(name, extension)
  const shell = currentEditorShell()
  try {
    const headers = await authHeadersFor(url)
    // The shell copies its own files and fetches the cloud's; they can be larger than a page can hold.
    if (/^(tovu-local|https?):/.test(url) && shell?.downloadToDevice) {
      const { outcome, ...saved } = await shell.downloadToDevice({ url, headers, suggestedName })
      return {
        status: outcome,
        ...('path' in saved && { path: saved.path }),
        ...('error' in saved && isFull(saved.error) && { error: FULL }),
      }
    }
    if (shell?.capabilities.saveFile && shell.saveFile) {
      const answer = await fetch(playableUrl(url), { headers })
      if (!answer.ok) return { status: 'failed' }
      const body = await answer.blob()
      const mimeType = body.type || mimeForExtension(extension)
      const data = await body.arrayBuffer()
      const path = await shell.saveFile({ suggestedName, data, mimeType, extension })
      return path ? { status: 'saved', path } : { status: 'cancelled' }
    }
    downloadInPage(playableUrl(url), suggestedName)
    return { status: 'saved' }
  } catch (error) {
    return { status: 'failed', ...(isFull(String(error)) && { error: FULL }) }
  }
}

function downloadInPage(url: string, name: string): void {
  const link = document.createElement('a')
  link.href = url
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
}

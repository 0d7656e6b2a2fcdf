/*
 * Saves one media item by the first route that applies. A file with a local address is left to the
 * editor shell; a cloud file goes to the shell as a URL; whatever remains is fetched and saved
 * from within the page. The shell gets `onProgress` handed on, while the page route reports just
 * its start and its end. Errors thrown on the way end up as a `failed` result.
 */
import type { DownloadEvent, DownloadOutcome } from '../../../bridge/files'
import { localMediaUrl } from '../../model/media'
import type { ShelfItem } from '../../model/types'
import { currentEditorShell } from '../../services/editorShell'
import { FilesApi } from '../../services/filesApi'
import { playableUrl } from '../../services/mediaAddress'
import { messageOf } from '../../services/messageOf'
import { offerDownload, useSecureMedia } from '../../services/secureMedia'

export type DownloadResult = { outcome: DownloadOutcome['outcome']; path?: string; error?: string }

const ELSEWHERE = 'This file lives on another device.'
const UNREACHABLE = 'The file could not be fetched.'

/** Saves a copy of a media item on this device. Never rejects. */
export async function downloadMediaItem(
  item: ShelfItem,
  orgId: string | null | undefined,
  onProgress: (event: DownloadEvent) => void,
): Promise<DownloadResult> {
  // Tells the progress listener and the caller the same text, so a failure must go through here to
  // reach both.
  function fail(error: string): DownloadResult {
    onProgress({ phase: 'failed', error })
    return { outcome: 'failed', error }
  }
  try {
    const downloadToDevice = currentEditorShell()?.downloadToDevice
    const label = item.label || 'media'
    const localUrl = localMediaUrl(item.orgFileId)
    if (localUrl) {
      // Without the shell a local address cannot be read, so the cloud and page routes are not
      // tried.
      if (!downloadToDevice) return fail(ELSEWHERE)
      // Awaited inside the `try`: a bare return would let a rejected shell download slip past the
      // `catch`.
      return await downloadToDevice({ url: localUrl, suggestedName: label }, onProgress)
    }

    // An id with a colon is not looked up in the cloud. `found` then stays null, the shell branch
    // below is skipped, and `srcUrl` is what is left.
    const isCloudFile = Boolean(orgId) && !item.orgFileId.includes(':')
    const found = orgId && isCloudFile ? (await FilesApi.get(orgId, item.orgFileId)).data : null
    const suggestedName = found?.file.displayName || label
    const { downloadUrl, file } = found ?? {}
    const { getSecureUrl, getAuthHeaders } = useSecureMedia()
    if (downloadToDevice && (downloadUrl || file?.streamPath)) {
      // A ready download URL goes out without headers; a stream path needs the secure address and
      // the auth headers together.
      const request = downloadUrl
        ? { url: downloadUrl }
        : { url: getSecureUrl(file?.streamPath), headers: getAuthHeaders() }
      return await downloadToDevice({ ...request, suggestedName }, onProgress)
    }

    onProgress({ phase: 'downloading' })
    const isSaved = await saveInPage(file?.streamPath, item.srcUrl, suggestedName)
    if (!isSaved) return fail(UNREACHABLE)
    onProgress({ phase: 'done' })
    return { outcome: 'saved' }
  } catch (failure) {
    return fail(messageOf(failure, UNREACHABLE))
  }
}

async function saveInPage(
  streamPath: string | undefined,
  srcUrl: string | undefined,
  fileName: string,
): Promise<boolean> {
  // The stream path wins over `srcUrl`, which is used just when the cloud gave no path.
  if (streamPath) return useSecureMedia().downloadSecure({ fileUrl: streamPath, fileName })
  if (!srcUrl) return false
  const answer = await fetch(playableUrl(srcUrl))
  if (!answer.ok) return false
  const content = await answer.blob()
  const saveFile = currentEditorShell()?.saveFile
  if (!saveFile) offerDownload(content, fileName)
  else {
    const data = await content.arrayBuffer()
    return (await saveFile({ suggestedName: fileName, data, mimeType: content.type })) !== null
  }
  return true
}

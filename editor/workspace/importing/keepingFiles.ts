import { isAudioMime } from '../../model/media'
import type { MediaItem } from '../../model/types'
import { FilesApi } from '../../services/filesApi'
import { stashMediaBytes } from '../../services/project/journal/stash'
import { uploadStashed } from '../../services/project/journal/uploadStashed'
import type { EditorProps } from '../editorContract'
import type { Notices } from '../notices/useNotices'

export interface NewFile {
  bytes: Blob
  name: string
  mimeType: string
  /** The page's own address of the bytes. */
  url: string
  /** Ends the id of a file that could be kept nowhere else. */
  idSuffix: number
  extra?: Partial<MediaItem>
}

export interface KeptFile {
  media: MediaItem
  /** The bytes are on this device or in the cloud, and not in this page alone. */
  isSafe: boolean
  /** It did not reach the cloud, though that was wanted. */
  uploadFailed: boolean
}

/**
 * Keeps bytes that exist only in the page: on this device first, then in the workspace's cloud. The journal
 * remembers what the cloud is still owed.
 */
export async function keepFile(
  { orgId, uploadRecording }: Readonly<EditorProps>,
  notices: Notices,
  { bytes, name, mimeType, url, idSuffix, extra }: NewFile,
): Promise<KeptFile> {
  const stash = await stashMediaBytes(bytes, name, mimeType, orgId || null, extra)
  if (!stash.ok && stash.reason === 'disk-full') notices.showDiskFull({ name, freeBytes: stash.freeBytes })
  const media: MediaItem = stash.ok
    ? { ...stash.media, srcUrl: url }
    : { orgFileId: `local:${name}:${idSuffix}`, srcUrl: url, mimeType, label: name, ...extra }
  const isSafe = stash.ok

  const remainingBytes = orgId ? await remainingCloudBytes(orgId) : null
  if (remainingBytes !== null && bytes.size > remainingBytes) {
    notices.showStorageFull({ name, neededBytes: bytes.size, grantId: stash.ok ? stash.grantId : null })
    return { media, isSafe, uploadFailed: true }
  }
  if (!uploadRecording) return { media, isSafe, uploadFailed: false }

  const send = (file: File) => uploadRecording(file, isAudioMime(mimeType) ? 'audio' : 'video')
  const sent = stash.ok
    ? await uploadStashed(stash.grantId, send, bytes)
    : await send(new File([bytes], name, { type: mimeType })).catch(() => null)
  const fileId = sent && 'orgFileId' in sent ? sent.orgFileId : null
  return fileId
    ? { media: { ...media, orgFileId: fileId }, isSafe: true, uploadFailed: false }
    : { media, isSafe, uploadFailed: true }
}

/** Null when the workspace's figures can't be had. */
async function remainingCloudBytes(orgId: string): Promise<number | null> {
  const { data } = await FilesApi.getUsage(orgId)
  const bytes = (data as { remainingBytes?: unknown } | null)?.remainingBytes
  return typeof bytes === 'number' ? bytes : null
}

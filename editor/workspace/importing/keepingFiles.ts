import type { KeptTake } from '../../../bridge/recording'
import { isAudioMime } from '../../model/media'
import type { MediaItem } from '../../model/types'
import { FilesApi } from '../../services/filesApi'
import { noteStashedFile, stashMediaBytes } from '../../services/project/journal/stash'
import { uploadStashed } from '../../services/project/journal/uploadStashed'
import type { EditorProps } from '../editorContract'
import type { Notices } from '../notices/useNotices'

interface NewFile {
  bytes: Blob
  name: string
  mimeType: string
  /** The page's own address of the bytes. */
  url: string
  /** Ends the id of a file that could be kept nowhere else. */
  idSuffix: number
  extra?: Partial<MediaItem>
}

interface KeptFile {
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
  props: Readonly<EditorProps>,
  notices: Notices,
  { bytes, name, mimeType, url, idSuffix, extra }: NewFile,
): Promise<KeptFile> {
  const stash = await stashMediaBytes(bytes, name, mimeType, props.orgId || null, extra)
  if (!stash.ok && stash.reason === 'disk-full') notices.showDiskFull({ name, freeBytes: stash.freeBytes })
  const media: MediaItem = stash.ok
    ? { ...stash.media, srcUrl: url }
    : { orgFileId: `local:${name}:${idSuffix}`, srcUrl: url, mimeType, label: name, ...extra }
  const grantId = stash.ok ? stash.grantId : null
  return sendToCloud(props, notices, { media, name, sizeBytes: bytes.size, grantId, bytes })
}

/** As `keepFile`, for a take that was written to this device while it was recorded. */
export function keepTake(
  props: Readonly<EditorProps>,
  notices: Notices,
  { kept, name, mimeType, extra }: Pick<NewFile, 'name' | 'mimeType' | 'extra'> & { kept: KeptTake },
): Promise<KeptFile> {
  const { media, grantId } = noteStashedFile(kept, name, mimeType, props.orgId || null, extra)
  return sendToCloud(props, notices, { media, name, sizeBytes: kept.file.sizeBytes, grantId })
}

interface FileToSend {
  media: MediaItem
  name: string
  sizeBytes: number
  /** Of the copy on this device, if there is one. */
  grantId: string | null
  /** Needed where there is no copy; else they save reading it. */
  bytes?: Blob
}

async function sendToCloud(
  { orgId, uploadRecording }: Readonly<EditorProps>,
  notices: Notices,
  { media, name, sizeBytes, grantId, bytes }: FileToSend,
): Promise<KeptFile> {
  const isSafe = grantId !== null
  const remainingBytes = orgId ? await remainingCloudBytes(orgId) : null
  if (remainingBytes !== null && sizeBytes > remainingBytes) {
    notices.showStorageFull({ name, neededBytes: sizeBytes, grantId })
    return { media, isSafe, uploadFailed: true }
  }
  if (!uploadRecording) return { media, isSafe, uploadFailed: false }

  const type = media.mimeType
  const send = (file: File) => uploadRecording(file, isAudioMime(type) ? 'audio' : 'video')
  const sent = grantId
    ? await uploadStashed(grantId, send, bytes)
    : await send(new File(bytes ? [bytes] : [], name, { type })).catch(() => null)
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

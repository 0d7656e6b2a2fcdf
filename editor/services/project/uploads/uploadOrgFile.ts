import { FilesApi, type UploadOptions } from '../../filesApi'
import { withLock } from '../pageLocks'
import { findLandedUpload, sendNoted } from './lostAnswers'
import { uploadLargeFile } from './uploadLargeFile'
import { uploadErrorText, uploadResultOf, type UploadResult } from './uploadResult'
import { uploadFingerprint } from './uploadSessions'

/** Larger files go up in parts. */
export const MULTIPART_THRESHOLD_BYTES = 12 * 1024 * 1024

type OnProgress = (percent: number) => void

const underway = new Map<string, Promise<UploadResult>>()

/**
 * Uploads a file into the workspace's cloud files. Never rejects. Asked again while the same file is on its
 * way to the same place, it answers with that upload; asked again after a failure, it goes on where that ended.
 */
export function uploadOrgFile(
  orgId: string,
  file: File,
  target: UploadOptions,
  onProgress?: OnProgress,
): Promise<UploadResult> {
  const name = `tovu-upload:${orgId}:${uploadFingerprint(file)}`
  const key = `${name}:${JSON.stringify(target)}`
  const running = underway.get(key)
  if (running) return running
  // One at a time per file, in all windows: what is remembered of an upload belongs to the file.
  const upload = withLock(name, () => sendOnce(orgId, file, target, onProgress))
    .catch((failure: unknown): UploadResult => ({
      success: false,
      error: uploadErrorText(failure),
      retryable: true,
    }))
    .finally(() => underway.delete(key))
  underway.set(key, upload)
  return upload
}

async function sendOnce(
  orgId: string,
  file: File,
  target: UploadOptions,
  onProgress?: OnProgress,
): Promise<UploadResult> {
  const landed = await findLandedUpload(orgId, file, target)
  if (landed) return landed
  if (file.size > MULTIPART_THRESHOLD_BYTES) return uploadLargeFile(orgId, file, target, onProgress)
  const { scope, scopeId, folderId, folderPath, category } = target
  const options = { scope, scopeId, folderId, folderPath, category }
  return uploadResultOf(
    await sendNoted(orgId, file, () => FilesApi.uploadWithProgress(orgId, file, options, onProgress).promise),
  )
}

import type { ApiResponse } from '../../apiResponse'
import { FilesApi, type UploadOptions } from '../../filesApi'
import { StoredList } from '../storedList'
import { mayWorkLater, refusedUpload, type UploadResult } from './uploadResult'
import { uploadFingerprint } from './uploadSessions'

/**
 * An upload whose answer never came (a cut line, a killed page) may have landed all the same. The request
 * that creates the file is noted before it is sent and struck out when an answer settles it; the next try of
 * a noted file first looks whether the cloud has it.
 */
interface SentUpload {
  fingerprint: string
  orgId: string
  sentAtMs: number
}

const stored = new StoredList('tovu-mallo-unanswered-uploads-v1', isSentUpload)
const keptMs = 7 * 24 * 60 * 60 * 1000

/** Sends the request that creates the file. */
export async function sendNoted<T>(
  orgId: string,
  file: File,
  send: () => Promise<ApiResponse<T>>,
): Promise<ApiResponse<T>> {
  const fingerprint = uploadFingerprint(file)
  const earlier = findSent(fingerprint, orgId)
  replaceSent(fingerprint, orgId, earlier ?? { fingerprint, orgId, sentAtMs: Date.now() })
  const answer = await send()
  if (answer.data || !mayWorkLater(answer.status)) replaceSent(fingerprint, orgId, null)
  return answer
}

/**
 * The file that an earlier, unanswered upload made, or null when there is none. A cloud that can't say fails
 * the upload: sending the file again could make a second one.
 */
export async function findLandedUpload(
  orgId: string,
  file: File,
  { scope, scopeId }: UploadOptions,
): Promise<UploadResult | null> {
  const fingerprint = uploadFingerprint(file)
  const sent = findSent(fingerprint, orgId)
  if (!sent) return null
  const answer = await FilesApi.list(orgId, { scope, scopeId, recursive: true })
  if (!answer.data) return refusedUpload(answer)
  const landed = answer.data.files.find(
    candidate =>
      candidate.displayName === file.name &&
      candidate.fileSize === file.size &&
      Date.parse(candidate.createdAt ?? '') >= sent.sentAtMs,
  )
  replaceSent(fingerprint, orgId, null)
  return landed ? { success: true, fileId: landed.id } : null
}

function findSent(fingerprint: string, orgId: string): SentUpload | undefined {
  return storedUploads().find(sent => sent.fingerprint === fingerprint && sent.orgId === orgId)
}

function replaceSent(fingerprint: string, orgId: string, sent: SentUpload | null): void {
  const others = storedUploads().filter(other => other.fingerprint !== fingerprint || other.orgId !== orgId)
  stored.write(sent ? [...others, sent] : others)
}

function storedUploads(): SentUpload[] {
  const oldest = Date.now() - keptMs
  return stored.read().filter(sent => sent.sentAtMs > oldest)
}

function isSentUpload(value: Partial<SentUpload>): value is SentUpload {
  return typeof value.fingerprint === 'string' && typeof value.sentAtMs === 'number'
}

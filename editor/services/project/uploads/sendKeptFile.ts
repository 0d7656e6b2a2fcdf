import type { SentFile } from '../journal/uploadStashed'
import { classifyUploadFailure } from '../journal/uploadFailure'
import { uploadOrgFile } from './uploadOrgFile'

/** Sends a file that this device keeps for as long as the cloud lacks it; a failure tells whether to try again. */
export async function sendKeptFile(orgId: string | null, file: File): Promise<SentFile> {
  if (!orgId) return { failure: { kind: 'auth', message: 'No workspace is open.', retryable: false } }
  const result = await uploadOrgFile(orgId, file, { scope: 'org', category: 'document' })
  if (result.success) return { orgFileId: result.fileId }
  const status = result.status ?? (result.retryable ? 503 : 413)
  return { failure: classifyUploadFailure(status, result.refusalCode, result.error) }
}

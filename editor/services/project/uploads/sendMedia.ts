import type { EditorSession } from '../useEditorSession'
import { uploadOrgFile } from './uploadOrgFile'

/** Stands for media in a project until its upload has an id of the cloud. */
export function pendingMediaId(): string {
  return `pending-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
}

interface MediaToSend {
  transferId: string
  file: File
  /** Asked at every attempt. */
  target: () => { orgId: string | null; folderId: string | undefined }
  onSent?: () => unknown
}

/** Sends a file whose transfer is on show, now and whenever the person retries it. */
export async function sendMedia(session: EditorSession, media: MediaToSend): Promise<void> {
  const { transferId, file, target, onSent } = media
  async function attempt(): Promise<void> {
    const { orgId, folderId } = target()
    if (!orgId) return session.failMediaUpload(transferId, 'No workspace is open.')
    const report = (percent: number) => session.reportMediaUpload(transferId, percent)
    const result = await uploadOrgFile(orgId, file, { scope: 'org', folderId }, report)
    if (!result.success) {
      return session.failMediaUpload(transferId, result.error || 'The server did not say why.')
    }
    session.completeMediaUpload(transferId, result.fileId)
    session.onRetryMediaUpload(transferId, null)
    await onSent?.()
  }
  session.onRetryMediaUpload(transferId, () => void attempt())
  await attempt()
}

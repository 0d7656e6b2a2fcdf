import { messageOf } from '../../messageOf'
import { withLock, withLockOrSkip } from '../pageLocks'
import { fileOf, readStashedFile } from './stash'
import type { UploadFailure } from './uploadFailure'
import { journalEntries, journalRealId, markJournalUploaded, markUploadFailed } from './uploadJournal'

/** What sending the file came to; nothing at all counts as a failure. */
export type SentFile = { orgFileId?: string | null; failure?: UploadFailure } | null | undefined

type StashedUpload =
  | { orgFileId: string }
  | { failure: UploadFailure | string }
  /** Nothing was sent and no attempt counted. */
  | { skipped: 'unknown' | 'keep-local' | 'unreadable' | 'another-window' }

const underway = new Map<string, Promise<StashedUpload>>()

/**
 * Uploads a stashed file once, however many ask: the import that stashed it, the retry pass, the cloud queue,
 * and other windows. The journal gets the outcome. Whoever holds the bytes already can pass them.
 */
export function uploadStashed(
  grantId: string,
  send: (file: File) => Promise<SentFile>,
  bytes?: Blob,
): Promise<StashedUpload> {
  const running = underway.get(grantId)
  if (running) return running
  const upload = withLockOrSkip(lockOf(grantId), () => sendEntry(grantId, send, bytes))
    .then((outcome): StashedUpload => outcome ?? { skipped: 'another-window' })
    .finally(() => underway.delete(grantId))
  underway.set(grantId, upload)
  return upload
}

/** For another way to the cloud: waits until nobody sends that file, and tells what became of it. */
export function withStashedUpload<T>(
  grantId: string,
  work: (fileId: string | undefined) => Promise<T>,
): Promise<T> {
  return withLock(lockOf(grantId), () => work(journalRealId(grantId)))
}

const lockOf = (grantId: string) => `tovu-stashed-upload:${grantId}`

async function sendEntry(
  grantId: string,
  send: (file: File) => Promise<SentFile>,
  bytes: Blob | undefined,
): Promise<StashedUpload> {
  const entry = journalEntries().find(known => known.grantId === grantId)
  if (!entry) return { skipped: 'unknown' }
  if (entry.realId) return { orgFileId: entry.realId }
  if (entry.status === 'keep-local') return { skipped: 'keep-local' }
  const file = bytes ? fileOf(entry, bytes) : await readStashedFile(entry)
  if (!file) return { skipped: 'unreadable' }
  const outcome = await sendFile(file, send)
  if ('orgFileId' in outcome) markJournalUploaded(grantId, outcome.orgFileId)
  else markUploadFailed(grantId, outcome.failure)
  return outcome
}

async function sendFile(
  file: File,
  send: (file: File) => Promise<SentFile>,
): Promise<{ orgFileId: string } | { failure: UploadFailure | string }> {
  try {
    const sent = await send(file)
    return sent?.orgFileId ? { orgFileId: sent.orgFileId } : { failure: sent?.failure ?? 'upload failed' }
  } catch (thrown) {
    return { failure: messageOf(thrown, 'upload threw') }
  }
}

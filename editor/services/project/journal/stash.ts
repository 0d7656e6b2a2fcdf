import type { LocalMediaFile } from '../../../../bridge/localMedia'
import type { MediaItem } from '../../../model/types'
import { currentEditorShell } from '../../editorShell'
import { playableUrl } from '../../mediaAddress'
import { wasFirstPage } from '../pageLocks'
import { isUnfinishedTake } from '../unfinishedTakes'
import { addEntry, journalEntries, type UploadJournalEntry } from './uploadJournal'

type StashedMedia =
  | { ok: true; grantId: string; relPath: string; media: MediaItem }
  | { ok: false; reason: 'disk-full'; freeBytes: number }
  | { ok: false; reason: 'unavailable' }

/** Keeps the bytes on this device, before any upload is tried, and notes that the cloud is owed them. */
export async function stashMediaBytes(
  blob: Blob,
  name: string,
  mimeType: string,
  orgId: string | null,
  extra: Partial<MediaItem> = {},
): Promise<StashedMedia> {
  const stashMedia = currentEditorShell()?.stashMedia
  if (!stashMedia) return { ok: false, reason: 'unavailable' }
  try {
    const stashed = await stashMedia({ data: new Uint8Array(await blob.arrayBuffer()), name, mimeType })
    if (!stashed.ok) {
      const isFull = stashed.reason === 'disk-full'
      return isFull
        ? { ok: false, reason: 'disk-full', freeBytes: stashed.freeBytes }
        : { ok: false, reason: 'unavailable' }
    }
    return noteStashedFile(stashed, name, mimeType, orgId, extra)
  } catch {
    return { ok: false, reason: 'unavailable' }
  }
}

/** For a file that lies in the stash already. */
export function noteStashedFile(
  { file, relPath }: { file: LocalMediaFile; relPath: string },
  name: string,
  mimeType: string,
  orgId: string | null,
  extra: Partial<MediaItem> = {},
): Extract<StashedMedia, { ok: true }> {
  addEntry({
    grantId: file.id,
    relPath,
    name,
    mimeType,
    sizeBytes: file.sizeBytes,
    orgId: orgId ?? '',
    status: 'pending',
    attempts: 0,
    lastError: null,
    addedAtMs: Date.now(),
  })
  const media: MediaItem = {
    orgFileId: `local:${file.id}`,
    srcUrl: file.url,
    mimeType: mimeType || file.mimeType,
    label: name,
    ...extra,
  }
  return { ok: true, grantId: file.id, relPath, media }
}

/** Media that could not even be kept on this device: it lives in the page's memory only. */
export function isPlaceholderLocalId(mediaId: string): boolean {
  return mediaId.startsWith('local:') && mediaId.slice('local:'.length).includes(':')
}

/** The stashed bytes, or null when they can't be read now. */
export async function readStashedFile(entry: UploadJournalEntry): Promise<File | null> {
  try {
    await currentEditorShell()?.regrantStash?.([entry.relPath]) // found without a grant, or its grant was revoked
    const answer = await fetch(playableUrl(`tovu-local://${entry.grantId}`))
    return answer.ok ? fileOf(entry, await answer.blob()) : null
  } catch {
    return null
  }
}

/** The same file at every try, so that an upload broken off is recognised and goes on. */
export function fileOf(entry: UploadJournalEntry, bytes: Blob): File {
  return new File([bytes], entry.name, { type: entry.mimeType || bytes.type, lastModified: entry.addedAtMs })
}

/** Gives every stashed file that the journal does not know an entry, for a person to decide on. */
export async function adoptOrphanStash(orgId?: string | null): Promise<number> {
  const files = await stashList()
  const known = new Set(journalEntries().map(entry => entry.relPath))
  const isTake = (relPath: string) => isUnfinishedTake(relPath.split('/')[0] ?? '')
  const orphans = files.filter(({ relPath }) => !known.has(relPath) && !isTake(relPath))
  for (const { relPath, bytes, mtimeMs } of orphans) {
    const slash = relPath.indexOf('/')
    addEntry({
      grantId: slash < 0 ? relPath : relPath.slice(0, slash), // a stashed file's folder is named by its grant
      relPath,
      name: (slash < 0 ? '' : relPath.slice(slash + 1)) || 'media',
      mimeType: '',
      sizeBytes: bytes,
      orgId: orgId ?? '',
      status: 'needs-attention',
      attempts: 0,
      lastError: 'Found on this device without a record of where it belongs.',
      addedAtMs: mtimeMs,
    })
  }
  return orphans.length
}

/** Deletes the device's copies of uploaded files, when no other window can be playing them. */
export async function releaseUploadedStash(): Promise<void> {
  const uploaded = new Set(
    journalEntries()
      .filter(entry => entry.status === 'uploaded')
      .map(entry => entry.relPath),
  )
  if (uploaded.size === 0 || !(await wasFirstPage())) return
  for (const { relPath } of await stashList()) {
    if (uploaded.has(relPath)) await currentEditorShell()?.releaseStash?.(relPath)
  }
}

async function stashList() {
  try {
    return (await currentEditorShell()?.stashList?.()) ?? []
  } catch {
    return []
  }
}

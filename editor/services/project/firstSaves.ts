import { isSuccess } from '../apiResponse'
import { FilesApi } from '../filesApi'
import { VideoEditorApi } from '../videoEditorApi'
import { compositionHash } from './compositionHash'
import { isProjectFile } from '../fileKinds'
import { withLockOrSkip } from './pageLocks'
import { StoredList } from './storedList'

/** A draft whose create was sent; it stays until an answer tells what came of it. */
interface FirstSaveSent {
  draftKey: string
  orgId: string
  hash: string
  sentAtMs: number
  /** So is the draft, and so must be what came of this. */
  isDeleted?: true
}

const stored = new StoredList<FirstSaveSent>(
  'tovu-mallo-first-saves-v1',
  (value): value is FirstSaveSent => typeof value.draftKey === 'string' && typeof value.hash === 'string',
)
const kept = 50

export function noteFirstSave(orgId: string, draftKey: string, hash: string): void {
  const sent = { draftKey, orgId, hash, sentAtMs: Date.now() }
  stored.write([...stored.read(), sent].slice(-kept))
}

export function forgetFirstSave(draftKey: string): void {
  stored.write(stored.read().filter(sent => sent.draftKey !== draftKey))
}

const deletedDrafts = new Set<string>()
/** For good: a project that its first save made, or still makes, is deleted too. */
export function noteDeletedDraft(draftKey: string): void {
  deletedDrafts.add(draftKey)
  const isOfIt = (sent: FirstSaveSent) => sent.draftKey === draftKey
  stored.write(stored.read().map(sent => (isOfIt(sent) ? { ...sent, isDeleted: true } : sent)))
}
export const isDeletedDraft = (draftKey: string) => deletedDrafts.has(draftKey)

/** Only one create of a draft is under way at a time. */
export const createLock = (draftKey: string) => `tovu-create:${draftKey}`

/** Drafts that the cloud may have, though no answer told so. */
export function unansweredDrafts(orgId: string): { draftKey: string; isDeleted: boolean }[] {
  const sent = stored.read().filter(first => first.orgId === orgId)
  const drafts = sent.map(({ draftKey, isDeleted = false }) => ({ draftKey, isDeleted }))
  return [...new Map(drafts.map(draft => [draft.draftKey, draft])).values()]
}

/** Deletes the projects that unanswered creates of deleted drafts made after all. Answers whether there were any. */
export async function deleteLandedDrafts(orgId: string): Promise<boolean> {
  const gone = unansweredDrafts(orgId).filter(({ isDeleted }) => isDeleted)
  const deleted = await Promise.all(
    gone.map(({ draftKey }) => withLockOrSkip(createLock(draftKey), () => deleteLanded(orgId, draftKey))),
  )
  return deleted.includes(true)
}

async function deleteLanded(orgId: string, draftKey: string): Promise<boolean> {
  const landed = await findLandedProject(orgId, draftKey)
  if (landed === null) forgetFirstSave(draftKey)
  if (landed === null || typeof landed === 'string') return false
  const { status } = await VideoEditorApi.deleteProject(orgId, landed.fileId)
  if (isSuccess(status)) forgetFirstSave(draftKey)
  return isSuccess(status)
}

/**
 * The project that an unanswered create of this draft made after all, null when there is none, or the error
 * text of a cloud that can't say.
 */
export async function findLandedProject(
  orgId: string,
  draftKey: string,
): Promise<{ fileId: string; contentHash?: string } | string | null> {
  const sent = stored.read().filter(first => first.draftKey === draftKey && first.orgId === orgId)
  if (sent.length === 0) return null
  const answer = await FilesApi.list(orgId, { scope: 'org', recursive: true })
  if (!answer.data) return answer.error ?? ''
  const sentAtMs = Math.min(...sent.map(first => first.sentAtMs))
  const hashes = new Set(sent.map(first => first.hash))
  for (const file of answer.data.files) {
    if (!isProjectFile(file.displayName) || !(Date.parse(file.createdAt ?? '') >= sentAtMs)) continue
    const { data } = await VideoEditorApi.openProject(orgId, file.id)
    const isOurs = data?.composition && hashes.has(compositionHash(data.composition))
    if (isOurs) return { fileId: file.id, contentHash: data.contentHash }
  }
  return null
}

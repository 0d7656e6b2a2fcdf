import { FilesApi } from '../filesApi'
import { VideoEditorApi } from '../videoEditorApi'
import { compositionHash } from './compositionHash'
import { isProjectFile } from '../fileKinds'
import { StoredList } from './storedList'

/** A draft whose create was sent; it stays until an answer tells what came of it. */
interface FirstSaveSent {
  draftKey: string
  orgId: string
  hash: string
  sentAtMs: number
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
/** For good: a project that its first save still makes is deleted too. */
export const noteDeletedDraft = (draftKey: string) => void deletedDrafts.add(draftKey)
export const isDeletedDraft = (draftKey: string) => deletedDrafts.has(draftKey)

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

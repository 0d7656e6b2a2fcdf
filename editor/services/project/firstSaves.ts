import { type ApiResponse, isSuccess } from '../apiResponse'
import { FilesApi, type OrgFile } from '../filesApi'
import { VideoEditorApi } from '../videoEditorApi'
import type { OpenedProject } from '../videoEditorRecords'
import { compositionHash } from './compositionHash'
import { mainLayerOf } from './draftIdentity'
import { isBegunHere } from './keptKeys'
import type { CloudMark } from './openProject'
import { isProjectFile } from '../fileKinds'
import { withLockOrSkip } from './pageLocks'
import type { SavedDocument } from './savedDocument'
import { StoredList } from './storedList'

/** A draft whose create was sent; it stays until an answer tells what came of it. */
interface FirstSaveSent {
  draftKey: string
  orgId: string
  hash: string
  /** Absent when copies may have it, too. */
  mainLayer?: string
  sentAtMs: number
  /** What was made until then, by the cloud's clock, is something else, however alike. */
  othersUntilMs?: number
  /** So is the draft, and so must be what came of this. */
  isDeleted?: true
}

const stored = new StoredList<FirstSaveSent>(
  'tovu-mallo-first-saves-v1',
  (value): value is FirstSaveSent => typeof value.draftKey === 'string' && typeof value.hash === 'string',
)
const kept = 50

export function noteFirstSave(
  orgId: string,
  draftKey: string,
  { hash, snapshot }: Pick<SavedDocument, 'hash' | 'snapshot'>,
  others?: readonly OrgFile[],
): void {
  const earlier = stored.read().filter(sent => sent.draftKey === draftKey)
  if (earlier.some(sent => sent.hash === hash)) return
  const sent: FirstSaveSent = {
    draftKey,
    orgId,
    hash,
    mainLayer: isBegunHere(draftKey) ? mainLayerOf(snapshot.composition) : undefined,
    sentAtMs: Date.now(),
    othersUntilMs: earlier[0]?.othersUntilMs ?? (others && Math.max(0, ...others.map(madeAtMs))),
  }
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
  if (typeof landed === 'string') return false
  if (!landed?.mark) {
    forgetFirstSave(draftKey) // another device works on it by now
    return false
  }
  const { status } = await VideoEditorApi.deleteProject(orgId, landed.fileId)
  if (isSuccess(status)) forgetFirstSave(draftKey)
  return isSuccess(status)
}

/** What an unanswered first save made after all. */
export interface LandedProject extends Pick<OpenedProject, 'projectName' | 'exportSettings'> {
  fileId: string
  /** Of the composition with which it was made. */
  hash: string
  /** Null when another device has saved it since. */
  mark: CloudMark | null
}

/** The project that an unanswered create of this draft made, null for none, or the error text of a cloud that can't say. */
export async function findLandedProject(
  orgId: string,
  draftKey: string,
): Promise<LandedProject | string | null> {
  const sent = stored.read().filter(first => first.draftKey === draftKey && first.orgId === orgId)
  const [first] = sent
  if (!first) return null
  const answer = await FilesApi.list(orgId, { scope: 'org', recursive: true })
  if (!answer.data) return answer.error ?? ''
  const isOurs = ({ hash, mainLayer }: Look) =>
    sent.some(save => save.hash === hash || (mainLayer !== undefined && save.mainLayer === mainLayer))
  const { othersUntilMs = -1 } = first
  const files = answer.data.files.filter(file => madeAtMs(file) > othersUntilMs)
  const candidates = madeSince(Math.min(...sent.map(save => save.sentAtMs)), files)
  for (const { id: fileId, updatedAt } of candidates) {
    const version = `${fileId} ${updatedAt}`
    const known = looks.get(version)
    if (known && !isOurs(known)) continue
    const opened = await VideoEditorApi.openProject(orgId, fileId)
    if (isUnclear(opened)) return opened.error ?? '' // it may be the one
    const { composition, contentHash = null, updatedAt: savedAt = null, ...data } = opened.data ?? {}
    if (!composition) continue
    const look = { hash: compositionHash(composition), mainLayer: mainLayerOf(composition) }
    looks.set(version, look)
    if (!isOurs(look)) continue
    const isAsSent = sent.some(({ hash }) => hash === look.hash)
    const mark = isAsSent ? { contentHash, updatedAt: savedAt } : null
    return { ...data, fileId, hash: isAsSent ? look.hash : first.hash, mark }
  }
  return null
}

interface Look {
  hash: string
  mainLayer?: string
}

/** Of the versions of projects that were looked into. */
const looks = new Map<string, Look>()

/** This device's clock may be ahead of the cloud's: so many of the newest projects count in any case. */
const newestCounted = 20

const madeAtMs = ({ createdAt }: OrgFile) => Date.parse(createdAt ?? '') || 0

/** Oldest first, for a copy of the project that is looked for equals it. */
function madeSince(sentAtMs: number, files: readonly OrgFile[]): OrgFile[] {
  const projects = files
    .filter(({ displayName }) => isProjectFile(displayName))
    .sort((a, b) => madeAtMs(a) - madeAtMs(b))
  const later = projects.filter(file => madeAtMs(file) >= sentAtMs)
  const earlier = projects.slice(0, projects.length - later.length)
  return [...later, ...earlier.slice(-newestCounted)]
}

/** Without an answer, or with a gateway's, the request may still have done its work. */
export function isUnclear(answer: ApiResponse): boolean {
  return !answer.data && (answer.status === 0 || answer.status >= 500)
}

import type { ApiResponse } from '../apiResponse'
import { FilesApi } from '../filesApi'
import { scrubErrorMessage } from '../scrubErrorMessage'
import { VideoEditorApi } from '../videoEditorApi'
import type { NewProject, ProjectSave } from '../videoEditorRecords'
import { compositionHash } from './compositionHash'
import { conflictIn, type SaveConflict } from './conflicts'
import {
  createLock,
  findLandedProject,
  forgetFirstSave,
  isDeletedDraft,
  isUnclear,
  type LandedProject,
  noteFirstSave,
} from './firstSaves'
import { isBegunHere } from './keptKeys'
import { withLock } from './pageLocks'
import type { SavedDocument } from './savedDocument'

export interface SavedProject {
  fileId: string
  contentHash?: string
  savedAt?: string
  /** As it is called now, also when this save did not name it. */
  projectName?: string
}

export type SaveOutcome =
  | { saved: SavedProject }
  /** Its file was deleted. */
  | { gone: true }
  | { conflict: SaveConflict }
  | { error: string }

/** How long a person waits for a save. Its answer may never come, and the device's copy has it all. */
export const saveWaitMs = 4000

/** Hashes of compositions that were sent and never answered for; the cloud may hold any of them. */
export type UnansweredSaves = Set<string>

/** Saves over the cloud's copy, if that is still the one these edits were made on. */
export async function overwriteProject(
  orgId: string,
  fileId: string,
  document: SavedDocument,
  body: Omit<ProjectSave, 'composition' | 'mediaRefs'>,
  unanswered: UnansweredSaves,
): Promise<SaveOutcome> {
  const send = (baseHash: string | null) =>
    VideoEditorApi.saveProject(orgId, fileId, { ...body, ...document.snapshot, baseHash })
  let answer = await send(body.baseHash)
  if (conflictIn(answer)?.code === 'stale_write' && unanswered.size > 0) {
    const ownHash = await hashOfOwnSave(orgId, fileId, unanswered)
    if (ownHash) answer = await send(ownHash)
  }
  if (answer.data) {
    unanswered.clear()
    return { saved: { ...answer.data, fileId } }
  }
  const conflict = conflictIn(answer)
  if (conflict) return { conflict }
  if (answer.status === 404) return { gone: true }
  if (isUnclear(answer)) unanswered.add(document.hash)
  return { error: reasonOf(answer) || 'Could not save the project' }
}

/** The cloud's hash when what moved it on was an earlier save of ours whose answer got lost. */
async function hashOfOwnSave(
  orgId: string,
  fileId: string,
  unanswered: UnansweredSaves,
): Promise<string | null> {
  const { data } = await VideoEditorApi.openProject(orgId, fileId)
  const isOurs = data?.composition && unanswered.has(compositionHash(data.composition))
  return isOurs ? (data.contentHash ?? null) : null
}

interface FirstSave {
  draftKey: string
  body: Omit<NewProject, 'composition' | 'mediaRefs'>
  /** Where to file the project when its folder is gone. */
  fallbackFolder(): Promise<string | null>
}

/** An earlier create made the project, and this document is still to be saved over what it holds. */
export type FirstSaveOutcome = SaveOutcome | { landed: LandedProject }

/**
 * Creates the cloud project of a draft, once: an earlier create that the draft does not know of is looked for
 * first. The caller ends this with `forgetFirstSave` when no draft is left that could be saved again.
 */
export async function createProject(
  orgId: string,
  document: SavedDocument,
  firstSave: FirstSave,
): Promise<FirstSaveOutcome> {
  const { draftKey } = firstSave
  // One that still waits for its answer may make the project any moment.
  const outcome = await withLock(createLock(draftKey), () => createOnce(orgId, document, firstSave))
  if (!isDeletedDraft(draftKey)) return outcome
  const made =
    'saved' in outcome ? outcome.saved : 'landed' in outcome && outcome.landed.mark && outcome.landed
  if (!made) return outcome
  await VideoEditorApi.deleteProject(orgId, made.fileId)
  return { gone: true }
}

async function createOnce(
  orgId: string,
  document: SavedDocument,
  { draftKey, body, fallbackFolder }: FirstSave,
): Promise<FirstSaveOutcome> {
  const landed = await findLandedProject(orgId, draftKey)
  if (typeof landed === 'string') return { error: scrubErrorMessage(landed) ?? couldNotCreate }
  if (landed) return { landed }
  // What goes on from a project of the cloud may equal copies of that, which are there before it.
  const others = isBegunHere(draftKey) ? null : await FilesApi.list(orgId, { scope: 'org', recursive: true })
  if (others && !others.data) return { error: reasonOf(others) || couldNotCreate }
  noteFirstSave(orgId, draftKey, document, others?.data?.files)
  const create = (place: object) =>
    VideoEditorApi.createProject(orgId, { ...body, ...place, ...document.snapshot })
  let answer = await create({})
  if (!answer.data?.fileId && answer.status === 404 && /folder/i.test(answer.error ?? '')) {
    const folderId = await fallbackFolder()
    answer = await create({ folderId, scopeType: undefined, scopeId: undefined })
  }
  if (answer.data?.fileId) return { saved: answer.data }
  if (!isUnclear(answer)) forgetFirstSave(draftKey)
  return { error: reasonOf(answer) || couldNotCreate }
}

const couldNotCreate = 'Could not create the project file'

/** A browser's own words for a lost connection tell people nothing. */
const reasonOf = ({ status, error }: ApiResponse) =>
  status === 0 ? 'the server can’t be reached' : scrubErrorMessage(error)

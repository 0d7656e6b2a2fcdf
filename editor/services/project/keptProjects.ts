import type { UncleanProject } from '../../../bridge/durability'
import { currentEditorShell } from '../editorShell'
import { inTime } from '../inTime'
import { VideoEditorApi } from '../videoEditorApi'
import { getClientId } from '../clientId'
import { createProject, overwriteProject, type SaveOutcome, saveWaitMs } from './cloudSave'
import {
  deleteLandedDrafts,
  forgetFirstSave,
  type LandedProject,
  noteDeletedDraft,
  noteFirstSave,
} from './firstSaves'
import { fileKey, isDraftKey, isMarkedFor, isOwnKey, projectOf } from './keptKeys'
import { forgetVaultCopy, lookAtVaultCopy, readVaultCopy, writeVaultCopy } from './projectVault'
import { documentOf, type SavedDocument } from './savedDocument'
import { StoredList } from './storedList'
import { moveTakes } from './unfinishedTakes'

/** What this device keeps of the signed-in person's projects. */
export async function keptProjects(which: 'all' | 'left open' = 'all'): Promise<UncleanProject[]> {
  const vault = currentEditorShell()?.projectVault
  const kept = (await (which === 'all' ? vault?.kept() : vault?.unclean())?.catch(() => [])) ?? []
  return kept.filter(({ projectKey }) => isOwnKey(projectKey))
}

/** Projects that the cloud had and lost, because it had to begin anew. */
export const projectsLostByCloud = async (orgId: string) => (await projectsAbsent(orgId, 'missing')) ?? []

/**
 * Projects that were deleted elsewhere while this device had edits of them that the cloud never got; null while the
 * cloud can't tell.
 */
export async function projectsDeletedUnsaved(orgId: string): Promise<UncleanProject[] | null> {
  const deleted = await projectsAbsent(orgId, 'deleted')
  if (!deleted) return null
  const unsaved: UncleanProject[] = []
  for (const project of deleted) {
    const version = `${project.projectKey} ${project.savedAtMs}`
    if (savedCopies.has(version) || wasDeletedHere(project)) continue
    if (await hasUnsavedWork(project.projectKey)) unsaved.push(project)
    else savedCopies.add(version)
  }
  return unsaved
}

/** Copies in which nothing was found that the cloud never got. */
const savedCopies = new Set<string>()

interface Deletion {
  /** The project's key here, which tells whose edits it was; earlier versions noted the file alone. */
  fileId: string
  atMs: number
}

const deletions = new StoredList<Deletion>(
  'tovu-mallo-deletions-v1',
  (value): value is Deletion => typeof value.fileId === 'string' && typeof value.atMs === 'number',
)
const deletionsKept = 200

/**
 * Runs a deletion, which answers null when it is done. Whoever deletes projects here, or a folder that holds some,
 * wants to see no more of them. Back from the bin, they still find their edits.
 */
export async function deleteHere(
  orgId: string,
  projectIds: readonly string[],
  work: () => Promise<string | null>,
): Promise<string | null> {
  const before = await projectsDeletedUnsaved(orgId)
  const failure = await work()
  const after = await projectsDeletedUnsaved(orgId)
  const known = new Set(before?.map(({ projectKey }) => projectKey))
  // Unless the cloud tells both times, it stays open what else is gone, and who deleted that.
  const gone =
    before && after
      ? after.map(({ projectKey }) => projectKey).filter(key => !known.has(key))
      : failure === null
        ? await unsavedAmong(projectIds)
        : []
  const atMs = Date.now()
  deletions.write([...deletions.read(), ...gone.map(fileId => ({ fileId, atMs }))].slice(-deletionsKept))
  return failure
}

async function unsavedAmong(fileIds: readonly string[]): Promise<string[]> {
  const keys = fileIds.map(fileId => fileKey(fileId))
  const areUnsaved = await Promise.all(keys.map(hasUnsavedWork))
  return keys.filter((_, index) => areUnsaved[index])
}

/** Edits that came later are another matter: another window had it open. */
const wasDeletedHere = ({ projectKey, savedAtMs }: UncleanProject) =>
  deletions
    .read()
    .some(({ fileId, atMs }) => [projectKey, projectOf(projectKey)].includes(fileId) && savedAtMs < atMs)

/** Whether this device has edits of a project that the cloud never got. */
export async function hasUnsavedWork(key: string): Promise<boolean> {
  const copy = await lookAtVaultCopy(key)
  return copy !== null && copy.localHash !== copy.mark?.localHash
}

async function projectsAbsent(orgId: string, how: 'missing' | 'deleted'): Promise<UncleanProject[] | null> {
  const projects = (await keptProjects()).filter(({ projectKey }) => !isDraftKey(projectKey))
  if (projects.length === 0) return []
  const asked = projects.map(({ projectKey, savedAtMs }) => {
    return { id: projectOf(projectKey), savedAtMs: Math.round(savedAtMs) }
  })
  const { data } = await VideoEditorApi.absentProjects(orgId, asked)
  if (!data) return null
  const absent = new Set(data[how])
  return projects.filter(({ projectKey }) => absent.has(projectOf(projectKey)))
}

/** Gives a kept project a new file in that folder of the cloud, or tells why it stays on this device alone. */
export async function sendKeptProject(
  orgId: string,
  { projectKey, projectName }: UncleanProject,
  folderId: string | null,
): Promise<{ fileId: string } | { error: string }> {
  const copy = await readVaultCopy(projectKey)
  if (!copy) return { error: 'This device holds no readable copy of it.' }
  const { payload, renamedFrom } = copy
  const { composition, mediaRefs } = payload
  const document = documentOf(() => ({ composition, mediaRefs }))
  if (!document) return { error: 'This device’s copy of it is empty.' }
  const created = await createProject(orgId, document, {
    draftKey: projectKey,
    body: {
      projectName,
      folderId,
      visibility: 'org_only',
      exportSettings: {},
      source: null,
      adoptFileIds: [],
    },
    fallbackFolder: async () => null,
  })
  const outcome =
    'landed' in created
      ? await saveOverLanded(orgId, document, created.landed, {
          draftKey: projectKey,
          projectName,
          isRenamed: renamedFrom !== null,
        })
      : created
  if (!('saved' in outcome)) return { error: 'error' in outcome ? outcome.error : 'It changed meanwhile.' }
  const { fileId } = outcome.saved
  await becomeFile(projectKey, fileId, fileKey(fileId))
  return { fileId }
}

interface KeptDraft {
  draftKey: string
  projectName: string
  isRenamed: boolean
}

/**
 * The cloud has an earlier version of a draft already. Once another device works on that, this one's becomes its copy
 * of the project, and whoever opens it here chooses.
 */
async function saveOverLanded(
  orgId: string,
  document: SavedDocument,
  { fileId, hash, mark, exportSettings }: LandedProject,
  { draftKey, projectName, isRenamed }: KeptDraft,
): Promise<SaveOutcome> {
  if (mark) {
    noteFirstSave(orgId, draftKey, document) // the answer to this may get lost, too
    const body = {
      ...(isRenamed && { projectName }),
      exportSettings: exportSettings ?? {},
      clientId: getClientId(),
      baseHash: mark.contentHash,
    }
    const outcome = await overwriteProject(orgId, fileId, document, body, new Set())
    if (!('conflict' in outcome)) return outcome
  }
  const isKept = await writeVaultCopy(fileKey(fileId), document, projectName, {
    confirmedLocalHash: hash,
    serverHash: mark?.contentHash ?? null,
    serverUpdatedAt: mark?.updatedAt ?? null,
  })
  return isKept ? { saved: { fileId } } : { error: 'This device could not keep it.' }
}

/** The files that kept projects became in this page. */
const files = new Map<string, string>()
export const fileOfKept = (key: string): string | null => files.get(key) ?? null

/**
 * The cloud has a kept project under a new file. Its first save is forgotten last: as long as the old copy is there,
 * it could be sent again.
 */
export async function becomeFile(key: string, fileId: string, newKey: string): Promise<void> {
  files.set(key, fileId)
  await forgetVaultCopy(key)
  moveTakes(key, newKey)
  forgetFirstSave(key)
}

/** It is on this device alone, so this is for good. Should it have reached the cloud all the same, it goes there too. */
export async function deleteKeptProject(orgId: string, key: string): Promise<void> {
  noteDeletedDraft(key)
  await forgetVaultCopy(key)
  const fileId = fileOfKept(key)
  if (fileId) await VideoEditorApi.deleteProject(orgId, fileId)
  else await inTime(deleteLandedDrafts(orgId), saveWaitMs)
}

/** For an account that is deleted. What names nobody may be somebody else's, and stays. */
export async function forgetKeptProjectsOf(person: string): Promise<void> {
  const kept =
    (await currentEditorShell()
      ?.projectVault?.kept()
      .catch(() => [])) ?? []
  for (const { projectKey } of kept) if (isMarkedFor(projectKey, person)) await forgetVaultCopy(projectKey)
}

import type { UncleanProject } from '../../../bridge/durability'
import { useEditorAuth } from '../accountSession'
import { findLandedProject, unansweredDrafts } from './firstSaves'
import { isDraftKey, workspaceOf } from './keptKeys'
import { fileOfKept, keptProjects, sendKeptProject } from './keptProjects'
import { withLockOrSkip } from './pageLocks'

/** Drafts are projects that the cloud has never had. Here they are found, and find their way there. */

const sending = new Map<string, Promise<unknown>>()
const lockOf = (draftKey: string) => `tovu-draft:${draftKey}`

/** One whose workspace is gone belongs to any. */
export async function keptDrafts(orgId: string): Promise<UncleanProject[]> {
  const orgIds = [orgId, ...useEditorAuth().organizations.value.map(({ id }) => id)]
  const isHere = (key: string) => isDraftKey(key) && (workspaceOf(key, orgIds) ?? orgId) === orgId
  return (await keptProjects()).filter(({ projectKey }) => isHere(projectKey) && !fileOfKept(projectKey))
}

/** The files that drafts have in the cloud already, by first saves of which no answer has come. */
export async function filesOfDrafts(orgId: string): Promise<{ draftKey: string; fileId: string }[]> {
  const unanswered = unansweredDrafts(orgId)
  if (unanswered.length === 0) return []
  const kept = new Set((await keptDrafts(orgId)).map(({ projectKey }) => projectKey))
  const found = await Promise.all(
    unanswered.map(async ({ draftKey, isDeleted }) => {
      if (!isDeleted && !kept.has(draftKey)) return []
      const landed = await findLandedProject(orgId, draftKey)
      return landed && typeof landed === 'object' ? [{ draftKey, fileId: landed.fileId }] : []
    }),
  )
  return found.flat()
}

/** The file that a draft became, or is about to become. */
export async function fileOfDraft(draftKey: string): Promise<string | null> {
  await sending.get(draftKey)
  return fileOfKept(draftKey)
}

export type TakenDraft = Promise<(() => void) | null>

export const draftIsTaken = 'That project is still being saved, or open in another window'

/**
 * Whoever edits a draft also saves it: nobody else opens or sends it before the answer is called. Null when it is
 * taken already.
 */
export function takeDraft(draftKey: string): TakenDraft {
  return new Promise(resolve => {
    const isLeft = () => new Promise<void>(letGo => resolve(letGo))
    void withLockOrSkip(lockOf(draftKey), isLeft).then(() => resolve(null))
  })
}

/** Whether another window edits, saves or sends it. */
export async function isTakenElsewhere(draftKey: string): Promise<boolean> {
  if (sending.has(draftKey)) return false
  const letGo = await takeDraft(draftKey)
  letGo?.()
  return letGo === null
}

/** Sends the drafts that nobody edits to that folder. Answers how many reached the cloud and how many did not. */
export async function sendDrafts(
  orgId: string,
  findFolder: () => Promise<string | null>,
): Promise<{ sent: number; left: number }> {
  const drafts = await keptDrafts(orgId)
  const folderId = drafts.length > 0 ? await findFolder() : null
  let sent = 0
  for (const draft of folderId ? drafts : []) {
    const { projectKey } = draft
    const sendOne = () => sendKeptProject(orgId, draft, folderId)
    sending.set(projectKey, withLockOrSkip(lockOf(projectKey), sendOne))
    if (await fileOfDraft(projectKey)) sent++
    sending.delete(projectKey)
  }
  return { sent, left: drafts.length - sent }
}

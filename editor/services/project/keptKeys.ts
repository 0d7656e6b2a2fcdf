import { currentSessionUser } from '../sessionTokens'
import { TextHash } from './compositionHash'

/**
 * The keys under which this device keeps projects. They carry a mark of the person, so that whoever signs in next
 * finds nothing, and a draft's also one of the workspace, which no file tells yet. Without a mark a key is of an
 * earlier version, or of a host that signs nobody in.
 */
const markedKey = /^(.+?)\.([0-9a-f]{16})(?:\.([0-9a-f]{16}))?$/

/** What this device calls somebody where it keeps something of theirs. */
export const markOf = (text: string) => new TextHash().add(text.toLowerCase()).digits().slice(0, 16)

/** The address outlives the account's id, when a cloud has to begin anew. */
export const signedInPerson = (): string | null => currentSessionUser()?.email ?? null

/** A project that has no file in the cloud yet. */
export const isDraftKey = (key: string) => key.startsWith('draft-')

/** False for what goes on from a project of the cloud, which may have copies of that. */
export const isBegunHere = (key: string) => isDraftKey(key) && !key.startsWith('draft-again-')

export function newDraftKey(orgId: string | null, begins: 'draft-' | 'draft-again-' = 'draft-'): string {
  const key = `${begins}${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`
  const person = signedInPerson()
  return person === null ? key : `${key}.${markOf(person)}.${markOf(orgId ?? '')}`
}

/** Of a project that the cloud has. */
export function fileKey(fileId: string, person = signedInPerson()): string {
  return person === null ? fileId : `${fileId}.${markOf(person)}`
}

/** A workspace as the person who is signed in sees it; others see other projects in it. */
export const placeKey = (orgId: string) => fileKey(orgId)

/** The file that a key stands for, or the draft's own key. */
export const projectOf = (key: string) => (isDraftKey(key) ? key : (markedKey.exec(key)?.[1] ?? key))

/** Whether nobody else kept it. */
export function isOwnKey(key: string): boolean {
  const mark = markedKey.exec(key)?.[2]
  return mark === undefined || mark === markOf(signedInPerson() ?? '')
}

export const isMarkedFor = (key: string, person: string) => markedKey.exec(key)?.[2] === markOf(person)

/** The one of these workspaces that a draft belongs to; undefined when none of them is its own. */
export function workspaceOf(draftKey: string, orgIds: readonly string[]): string | undefined {
  const mark = markedKey.exec(draftKey)?.[3]
  return orgIds.find(orgId => markOf(orgId) === mark)
}

import { shallowRef, type Ref } from 'vue'
import { orderOnce } from '../orderOnce'
import { VideoEditorApi } from '../videoEditorApi'
import type { LookAnswer } from '../videoEditorRecords'
import { signedInPerson } from './keptKeys'
import type { OpenProject } from './openProject'
import { withLock } from './pageLocks'
import { StoredList } from './storedList'
import { useEditorSession } from './useEditorSession'

/** What the cloud makes for a clip. It takes a while and can cost money, so it must find its clip later too. */
export interface AwaitedResult extends Asked {
  /** Of the request. */
  id: string
  /** Who asked; absent where the host signs people in, and in what older versions kept. */
  person?: string
  /** The project's file, if it had one. */
  projectId?: string
  askedAtMs: number
  /** What was made, once it is. */
  made?: Made
}

interface Asked {
  orgId: string
  clipId: string
  kind: 'video' | 'image' | 'voiceover' | 'cleanup' | 'look'
  /** What a cleaned voice is made from: a clip that plays another recording by then has no use for it. */
  recordingId?: string
}

export interface MadeFile {
  orgFileId: string
  streamPath?: string
  mimeType?: string
  durationMs?: number
  strength?: 'light' | 'standard' | 'strong'
  noiseFloorBeforeDb?: number | null
  noiseFloorAfterDb?: number | null
}

export type Made = MadeFile | LookAnswer

export const isFile = (made: Made): made is MadeFile => 'orgFileId' in made

const keptForMs = 30 * 24 * 3_600_000
const stored = new StoredList('tovu-mallo-awaited-results-v1', isResult)
const known = shallowRef<readonly AwaitedResult[]>([])
/** Requests that this page is waiting for. */
const underWay = shallowRef<readonly string[]>([])

/** All results that have not reached their clip yet, as all windows know them. */
export function awaitedResults(): Readonly<Ref<readonly AwaitedResult[]>> {
  const isFresh = ({ askedAtMs }: AwaitedResult) => Date.now() - askedAtMs < keptForMs
  const list = stored.read()
  if (JSON.stringify(list) !== JSON.stringify(known.value)) known.value = list.filter(isFresh)
  return known
}

function change(id: string, next: AwaitedResult | null): void {
  const others = awaitedResults().value.filter(result => result.id !== id)
  known.value = next ? [...others, next] : others
  stored.write(known.value)
}

/** Which opening a request was made in: a project that is saved as a copy meanwhile is still the one. */
const askedIn = new WeakMap<OpenProject, Set<string>>()

/** A copy of a project has clips of the same ids, and other people may use this device. */
export function isResultFor(
  project: OpenProject,
  { id, person, projectId }: Pick<AwaitedResult, 'id' | 'person' | 'projectId'>,
): boolean {
  if (person && person !== signedInPerson()) return false
  return !projectId || projectId === project.fileId.value || Boolean(askedIn.get(project)?.has(id))
}

export type ResultPlace = Pick<AwaitedResult, 'clipId' | 'kind'>

const awaitedAt = ({ clipId, kind }: ResultPlace) =>
  known.value.filter(result => result.clipId === clipId && result.kind === kind)

export const isAwaited = (place: ResultPlace): boolean => awaitedAt(place).length > 0

export const isUnderWay = (place: ResultPlace): boolean =>
  awaitedAt(place).some(({ id }) => underWay.value.includes(id))

const lockOf = (id: string) => `tovu-awaited-${id}`

/**
 * Asks the cloud for something. What it makes is kept until `settleResult`, whatever closes meanwhile, and the open
 * editor puts it in its clip. `order` is all that it is made from. Rejects as `ask` does, and when nothing was made.
 */
export async function askForResult<Result extends Made>(
  asked: Asked,
  order: object,
  ask: (requestId: string) => Promise<Result | null | undefined>,
  emptyMessage: string,
): Promise<Result> {
  const made = await orderOnce(
    [asked, order],
    requestId => awaitResult(resultOf(asked, requestId), ask),
    answer => answer !== null,
  )
  if (!made) throw new Error(emptyMessage)
  return made
}

function resultOf(asked: Asked, id: string): AwaitedResult {
  const project = useEditorSession().project.value
  askedIn.set(project, (askedIn.get(project) ?? new Set()).add(id))
  return {
    ...asked,
    id,
    person: signedInPerson() ?? undefined,
    projectId: project.fileId.value ?? undefined,
    askedAtMs: Date.now(),
  }
}

async function awaitResult<Result extends Made>(
  result: AwaitedResult,
  ask: (requestId: string) => Promise<Result | null | undefined>,
): Promise<Result | null> {
  const { id, orgId } = result
  underWay.value = [...underWay.value, id]
  change(id, result)
  try {
    return await withLock(lockOf(id), async () => {
      const answer = await ask(id)
      const made = isMade(answer) ? answer : await finishedResult<Result>(orgId, id)
      change(id, made && { ...result, made })
      return made
    })
  } catch (error) {
    change(id, null)
    throw error
  } finally {
    underWay.value = underWay.value.filter(other => other !== id)
  }
}

/** Some clouds keep what they made for an answer that got lost on its way. */
async function finishedResult<Result extends Made>(orgId: string, id: string): Promise<Result | null> {
  const { data } = await VideoEditorApi.finishedWork<Result>(orgId, id)
  return isMade(data) ? data : null
}

/** The result is in its place, or was given up. */
export const settleResult = (id: string): void => change(id, null)

/** Their account is gone. */
export function forgetResultsOf(person: string): void {
  known.value = awaitedResults().value.filter(({ person: asker }) => asker !== person)
  stored.write(known.value)
}

/**
 * What came of a request whose page has gone: what another window is still waiting for, or what the cloud kept.
 * Null when nothing did; undefined while that can't be told.
 */
export async function recoverResult({ id, orgId }: AwaitedResult): Promise<Made | null | undefined> {
  const made = await withLock(lockOf(id), () =>
    Promise.resolve(awaitedResults().value.find(result => result.id === id)?.made),
  )
  if (made) return made
  const { data, status } = await VideoEditorApi.finishedWork<Made>(orgId, id)
  if (isMade(data)) return data
  return status === 0 ? undefined : null
}

function isMade<Result extends Made>(answer: Result | null | undefined): answer is Result {
  if (!answer || typeof answer !== 'object') return false
  return isFile(answer) ? Boolean(answer.orgFileId) : 'color' in answer || 'effects' in answer
}

function isResult(value: Partial<AwaitedResult>): value is AwaitedResult {
  const { id, orgId, clipId, kind } = value
  return [id, orgId, clipId, kind].every(field => typeof field === 'string')
}

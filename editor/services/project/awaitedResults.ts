import { shallowRef, type Ref } from 'vue'
import { VideoEditorApi } from '../videoEditorApi'
import { withLock } from './pageLocks'
import { StoredList } from './storedList'

/** What the cloud makes for a clip. It takes a while and can cost money, so it must find its clip later too. */
export interface AwaitedResult {
  /** Of the request. */
  id: string
  orgId: string
  clipId: string
  kind: 'video' | 'image' | 'voiceover' | 'cleanup'
  askedAtMs: number
  /** What was made, once it is. */
  made?: MadeFile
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

type Asked = Pick<AwaitedResult, 'orgId' | 'clipId' | 'kind'>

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

export const isUnderWay = ({ clipId, kind }: Pick<AwaitedResult, 'clipId' | 'kind'>): boolean =>
  known.value.some(
    result => result.clipId === clipId && result.kind === kind && underWay.value.includes(result.id),
  )

const lockOf = (id: string) => `tovu-awaited-${id}`

/**
 * Asks the cloud for something. What it makes is kept until `settleResult`, whatever closes meanwhile. Rejects as
 * `ask` does, and when that brings no file.
 */
export async function askForResult(
  asked: Asked,
  ask: (requestId: string) => Promise<MadeFile | null | undefined>,
  emptyMessage: string,
): Promise<void> {
  const result: AwaitedResult = { ...asked, id: crypto.randomUUID(), askedAtMs: Date.now() }
  const { id } = result
  underWay.value = [...underWay.value, id]
  change(id, result)
  try {
    await withLock(lockOf(id), async () => {
      // The answer may have been lost on its way.
      const made = (await ask(id)) ?? (await VideoEditorApi.finishedWork<MadeFile>(asked.orgId, id)).data
      if (!made?.orgFileId) throw new Error(emptyMessage)
      change(id, { ...result, made })
    })
  } catch (error) {
    change(id, null)
    throw error
  } finally {
    underWay.value = underWay.value.filter(other => other !== id)
  }
}

/** For who asked in another way and found the clip's project closed. */
export function keepResult(asked: Asked, made: MadeFile): void {
  const id = crypto.randomUUID()
  change(id, { ...asked, id, askedAtMs: Date.now(), made })
}

/** The result is in its place, or was given up. */
export const settleResult = (id: string): void => change(id, null)

/**
 * What came of a request whose page has gone: what another window is still waiting for, or what the cloud kept.
 * Null when nothing did; undefined while that can't be told.
 */
export async function recoverResult({ id, orgId }: AwaitedResult): Promise<MadeFile | null | undefined> {
  const made = await withLock(lockOf(id), () =>
    Promise.resolve(awaitedResults().value.find(result => result.id === id)?.made),
  )
  if (made) return made
  const { data, status } = await VideoEditorApi.finishedWork<MadeFile>(orgId, id)
  if (data?.orgFileId) return data
  return status === 0 ? undefined : null
}

function isResult(value: Partial<AwaitedResult>): value is AwaitedResult {
  const { id, orgId, clipId, kind } = value
  return [id, orgId, clipId, kind].every(field => typeof field === 'string')
}

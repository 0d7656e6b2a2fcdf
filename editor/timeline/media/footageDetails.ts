import { shallowRef, type ShallowRef } from 'vue'
import { beginBackgroundWork } from '../../services/backgroundWork'
import { mediaVersion } from '../../services/mediaVersion'
import { mediaJobs } from './mediaJobs'

/** Finds something out about a file, step by step, and shows what is known so far. */
type Finding<T> = (url: string, show: (found: readonly T[]) => void) => AsyncGenerator<void, void>

interface Footage<T> {
  found: ShallowRef<readonly T[]>
  /** Changes with the file; null where that can't be told. */
  version: Promise<string | null>
  steps?: AsyncGenerator<void, void>
  hasFailed?: boolean
}

/** So many files of closed projects are remembered. */
const MOST_CLOSED = 40

/**
 * What the timeline shows of its footage, found out once and in the background. A file that is opened again after its
 * project was closed shows at once what is known of it, unless it has changed.
 */
export function footageDetails<T>(find: Finding<T>) {
  const open = new Map<string, Footage<T>>()
  /** Those closed last come last. */
  const closed = new Map<string, Footage<T>>()
  const queueJob = mediaJobs()

  function detailsOf(url: string): Readonly<ShallowRef<readonly T[]>> {
    const known = open.get(url)
    if (known) return known.found
    const before = closed.get(url)
    closed.delete(url)
    const footage = before ?? { found: shallowRef([]), version: mediaVersion(url) }
    open.set(url, footage)
    if (before) void lookAgain(url, before)
    else begin(url, footage)
    return footage.found
  }

  async function lookAgain(url: string, footage: Footage<T>): Promise<void> {
    const before = await footage.version
    footage.version = mediaVersion(url)
    if ((await footage.version) === before) return
    footage.found.value = []
    begin(url, footage)
  }

  function begin(url: string, footage: Footage<T>): void {
    const steps = find(url, found => {
      if (footage.steps === steps) footage.found.value = found
    })
    footage.steps = steps
    const endWork = beginBackgroundWork()
    queueJob({
      steps,
      isWanted: () => open.get(url) === footage && footage.steps === steps,
      onEnd(isDone) {
        endWork()
        footage.hasFailed = !isDone || footage.found.value.length === 0
      },
    })
  }

  /** Its next user asks anew. */
  const forget = (url: string) => void open.delete(url)

  /** For when the project closes. What could not be found out is tried again with the next one. */
  function close(): void {
    for (const [url, footage] of open) if (isOfThisDevice(url) && !footage.hasFailed) closed.set(url, footage)
    for (const url of [...closed.keys()].slice(0, -MOST_CLOSED)) closed.delete(url)
    open.clear()
  }

  return { detailsOf, forget, close }
}

/** Other addresses end with the project. */
const isOfThisDevice = (url: string) => url.startsWith('tovu-local:')

import type { LeaveEvent, PageHost } from '../bridge/host'
import type { ShellCalls } from '../bridge/shellCalls'

/** Their work is on this device's disk once they are answered, and nowhere before. */
const writes: ReadonlySet<string> = new Set<keyof ShellCalls>([
  'tovu:vault-write',
  'tovu:vault-add',
  'tovu:stash-media',
  'tovu:add-to-take',
])

/** Keeps a page that is closed until all it has to write is written, on a slow disk too. */
export function finishWrites(host: PageHost, page: EventTarget = window): PageHost {
  const running = new Set<Promise<unknown>>()

  async function written(): Promise<void> {
    do {
      await Promise.allSettled(running)
      await new Promise(resolve => setTimeout(resolve)) // what waited for its turn begins now
    } while (running.size > 0)
  }
  page.addEventListener('pagehide', (event: LeaveEvent) => event.waitUntil?.(written()))

  return {
    ...host,
    call(method, args) {
      const answer = host.call(method, args)
      if (writes.has(method)) {
        const over = () => running.delete(answer)
        running.add(answer)
        answer.then(over, over)
      }
      return answer
    },
  }
}

import { pageHostName, reachName, sendName } from './names'
import { putBytesBack, takeBytesOut } from './message'

/** From the page to the shell. Byte arrays follow as POSTs of their own, named after the id. */
export interface PageMessage {
  id: string
  method: string
  args: unknown[]
  parts: number
}

/** From the shell to the page: an answer (`id`) or a push (`channel`). `at` holds a long one to be fetched. */
export type ShellMessage =
  | { id: string; value?: unknown; parts?: string[] }
  | { id: string; error: string }
  | { channel: string; value?: unknown; parts?: string[] }
  | { at: string }

/** What the script uses of the page; the shell is compiled without the types of a browser. */
interface Page {
  top: unknown
  location: { origin: string }
  fetch: typeof fetch
  addEventListener(event: string, listen: (event: PageEvent) => void, capture?: boolean): void
  dispatchEvent(event: Event): boolean
  navigation?: { addEventListener: Page['addEventListener'] }
}
interface PageEvent {
  defaultPrevented: boolean
  isTrusted: boolean
  preventDefault(): void
  stopImmediatePropagation(): void
  composedPath(): { href?: unknown; origin?: string; download?: string }[]
  destination: { sameDocument: boolean }
  downloadRequest: unknown
}

interface Settings {
  origin: string
  /** Proves to the server that a request comes from this window. */
  key: string
  startValues: object
  names: { host: string; reach: string; send: string }
}

/** Texts above this go by HTTP, which is faster for them. */
export const longText = 1_000_000

/** The script that every application window runs before its page. */
export function hostScript(key: string, origin: string, startValues: object): string {
  const names = { host: pageHostName, reach: reachName, send: sendName }
  const settings: Settings = { origin, key, startValues, names }
  return `(${installHost})(window, ${JSON.stringify(settings)}, ${longText}, ${takeBytesOut}, ${putBytesBack})`
}

/** Runs in the page: only its arguments exist there. */
function installHost(
  page: Page & Record<string, unknown>,
  settings: Settings,
  longText: number,
  takeOut: typeof takeBytesOut,
  putBack: typeof putBytesBack,
): void {
  if (page.top !== page || page.location.origin !== settings.origin) return
  const { names } = settings
  const send = page[names.send] as (text: string) => void
  delete page[names.send]
  const fetch = page.fetch.bind(page)
  const headers = { 'x-window-key': settings.key }

  const calls = new Map<string, { text: string; resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<{ listen: (value: unknown) => void }>>()
  const parked = new Map<string, readonly Blob[]>()
  const startedAs = crypto.randomUUID() // an answer to the page before a reload finds no call here
  let count = 0

  const posts = new Set<Promise<unknown>>()
  async function post(path: string, body: string | Blob | Uint8Array<ArrayBuffer>): Promise<void> {
    // Anything but a Blob crosses the browser in small pieces, at a fraction of the speed.
    const sent = fetch(`/~host/${path}`, { method: 'POST', headers, body: new Blob([body]) })
    posts.add(sent)
    const answer = await sent.finally(() => posts.delete(sent))
    if (!answer.ok) throw new Error(`The shell refused ${path}: ${answer.status}`)
  }
  async function read(name: string): Promise<Response> {
    const answer = await fetch(`/~host/${name}`, { headers })
    if (!answer.ok) throw new Error(`The shell's answer is gone: ${answer.status}`)
    return answer
  }

  // Long messages are posted, and then announced where the short ones go, so that all of them keep their order.
  let outgoing: { id: string; text: string }[] = []
  let leaving = false
  const announce = (id: string, text: string) =>
    send(text.length < longText ? text : JSON.stringify({ at: id }))
  async function sendInOrder(id: string, text: string): Promise<void> {
    if (leaving || (outgoing.length === 0 && text.length < longText)) return send(text)
    if (outgoing.push({ id, text }) > 1) return
    for (let next = outgoing[0]; next; next = outgoing[0]) {
      const { id, text } = next
      if (text.length >= longText)
        await post('message', text).catch(error => settle(id, call => call.reject(error)))
      if (outgoing[0] !== next) return // it went with the last words
      announce(id, text)
      outgoing.shift()
    }
  }

  /** What was on its way is cut off when the page goes, so all of it takes the way that is still open. */
  function sayLastWords(): void {
    for (const { text } of outgoing) send(text)
    outgoing = []
  }

  // The browser gives a closing page half a second, too little for a large project. So before the shell
  // closes a window, the page is told, may send all it has and name what it still has to finish; what comes
  // later goes the one way still open.
  let lastWork: Promise<void> | null = null
  const leave = () => (lastWork ??= finishWork())
  async function finishWork(): Promise<void> {
    const unfinished: Promise<unknown>[] = []
    const waitUntil = (work: Promise<unknown>) => void unfinished.push(work)
    page.dispatchEvent(Object.assign(new Event('pagehide'), { waitUntil }))
    await Promise.allSettled(unfinished)
    while (outgoing.length > 0 || posts.size > 0) await Promise.allSettled(posts)
  }
  page.addEventListener(
    'pagehide',
    event => {
      if (!event.isTrusted) return
      if (lastWork) event.stopImmediatePropagation()
      leaving = true
      sayLastWords()
    },
    true,
  )
  page.addEventListener('pageshow', () => (leaving = false), true)

  function settle(
    id: string,
    how: (call: { resolve(value: unknown): void; reject(error: Error): void }) => void,
  ) {
    const call = calls.get(id)
    calls.delete(id)
    if (call) how(call)
  }

  function call(method: string, args: readonly unknown[]): Promise<unknown> {
    const id = `${startedAs}.${++count}`
    const parts: (Uint8Array<ArrayBuffer> | Blob)[] = []
    const text = JSON.stringify({ id, method, args: takeOut(args, parts), parts: parts.length })
    return new Promise((resolve, reject) => {
      calls.set(id, { text, resolve, reject })
      void sendInOrder(id, text)
      parts.forEach((part, index) => {
        post(`part/${id}/${index}`, part).catch(error => settle(id, call => call.reject(error)))
      })
    })
  }

  async function deliver(message: ShellMessage): Promise<void> {
    if ('at' in message) return deliver((await (await read(message.at)).json()) as ShellMessage)
    if ('error' in message) return settle(message.id, call => call.reject(new Error(message.error)))
    let { value } = message
    if (message.parts) {
      const parts = message.parts.map(async name => new Uint8Array(await (await read(name)).arrayBuffer()))
      value = putBack(value, await Promise.all(parts))
    }
    if ('id' in message) return settle(message.id, call => call.resolve(value))
    for (const { listen } of [...(listeners.get(message.channel) ?? [])]) {
      try {
        listen(value)
      } catch (error) {
        console.error(error)
      }
    }
  }
  let arriving = 0
  let lastArrival = Promise.resolve()
  let lastNumber = 0
  function receive(message: ShellMessage, number: number): void {
    if (number <= lastNumber) return // told again, since the shell could not know that it had arrived
    lastNumber = number
    if (arriving === 0 && !('at' in message) && !('parts' in message)) return void deliver(message)
    arriving++
    lastArrival = lastArrival
      .then(() => deliver(message))
      .catch(error => {
        if ('id' in message) settle(message.id, call => call.reject(error))
        else console.error(error)
      })
      .finally(() => arriving--)
  }

  const host = {
    call,
    on(channel: string, listen: (value: unknown) => void) {
      const entry = { listen }
      const entries = listeners.get(channel) ?? new Set()
      listeners.set(channel, entries.add(entry))
      return () => void entries.delete(entry)
    },
    park(files: readonly Blob[]) {
      const key = crypto.randomUUID()
      parked.set(key, [...files])
      return key
    },
    startValues: Object.freeze(settings.startValues),
  }
  /** The shell may not have heard what was said right after this page hung; it knows what it has heard. */
  const repeat = () => {
    for (const [id, { text }] of calls) announce(id, text)
  }
  const takeParked = (key: string) => {
    const files = parked.get(key) ?? []
    parked.delete(key)
    return files
  }
  Object.defineProperty(page, names.host, { value: Object.freeze(host) })
  Object.defineProperty(page, names.reach, { value: Object.freeze({ receive, repeat, takeParked, leave }) })

  // Closing asks the shell first. A page that loads itself anew, or loads another, is not closing.
  let navigatedAt = -Infinity
  page.navigation?.addEventListener('navigate', event => {
    if (!event.destination.sameDocument && event.downloadRequest === null) navigatedAt = performance.now()
  })
  page.addEventListener('beforeunload', event => {
    if (performance.now() - navigatedAt > 500) event.preventDefault()
    else sayLastWords() // what is said later, the shell no longer hears
  })

  // The browser's own answer to a link would open a window with tabs, or leave the application.
  const openLinksOutside = (event: PageEvent) => {
    const link = event.composedPath().find(node => typeof node.href === 'string' && node.origin !== undefined)
    if (event.defaultPrevented || !link || link.download) return
    if (link.origin === settings.origin || !/^https?:/i.test(String(link.href))) return
    event.preventDefault()
    void call('~openExternal', [link.href])
  }
  page.addEventListener('click', openLinksOutside)
  page.addEventListener('auxclick', openLinksOutside)
}

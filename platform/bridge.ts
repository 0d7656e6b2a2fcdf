/*
 * Carries calls from a window's page to registered handlers, and answers and pushed values back. A
 * call enters through receive, is run by answerTo once its byte parts arrive, and is answered by
 * send. Short messages go straight to the page; long texts and bytes wait in maps until an
 * exchange request fetches or delivers them. Both ways share one Traffic per window key, made on
 * first use and dropped by forget.
 */
import { randomUUID } from 'node:crypto'
import { PassThrough } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { text } from 'node:stream/consumers'
import { deferred, type Deferred } from './deferred'
import { longText, type PageMessage, type ShellMessage } from './hostScript'
import type { HostRequest } from './pageServer'
import { putBytesBack, takeBytesOut } from './message'
import type { AppWindow, Handler, IncomingBytes } from './types'

/** A window as the bridge needs it. */
export interface PageEnd extends AppWindow {
  /** Known to the window's page only. */
  readonly key: string
  /**
   * Takes short messages whole; for long ones it gets only the name to fetch them by.
   */
  tell(message: ShellMessage): void
}

export interface Bridge {
  /**
   * With streamed set, the handler gets byte parts as streams while they still arrive; otherwise
   * it gets complete arrays. A second registration under the same method replaces the first.
   */
  handle(method: string, answer: Handler, streamed?: boolean): void
  push(window: PageEnd, channel: string, value: unknown): void
  /** A message from the page, already known to come from this window. */
  receive(window: PageEnd, text: string): void
  /** The long texts and the byte arrays, both ways. */
  exchange(request: HostRequest): Promise<void>
  forget(window: PageEnd): void
}

/** What is on its way to or from one window. */
interface Traffic {
  /** The latest calls, by id: a page that hung repeats some. */
  heard: Set<string>
  /** Long messages that wait for their turn, by id. */
  posted: Map<string, PageMessage>
  /**
   * Keyed by call id and part index, such as "abc/0" for the first part of call abc.
   */
  incoming: Map<string, Deferred<IncomingBytes>>
  /**
   * Keyed by a random name, which the page learns from parts or at.
   */
  outgoing: Map<string, Uint8Array | string>
}

const callsRemembered = 1000

export function createBridge(windowOf: (key: string) => PageEnd | undefined): Bridge {
  const handlers = new Map<string, { answer: Handler; streamed: boolean }>()
  const traffic = new Map<string, Traffic>()

  function trafficOf(window: PageEnd): Traffic {
    let found = traffic.get(window.key)
    if (!found)
      traffic.set(
        window.key,
        (found = { heard: new Set(), posted: new Map(), incoming: new Map(), outgoing: new Map() }),
      )
    return found
  }

  function incomingPart({ incoming }: Traffic, name: string): Deferred<IncomingBytes> {
    // The upload and the call that needs it may come in either order: whichever is first creates
    // the entry, and the other finds it.
    let part = incoming.get(name)
    if (!part) incoming.set(name, (part = deferred()))
    part.promise.catch(() => {}) // the call it belongs to may never have come
    return part
  }

  async function answerTo(window: PageEnd, { id, method, args, parts }: PageMessage): Promise<unknown> {
    const known = trafficOf(window)
    const streams: Promise<IncomingBytes>[] = Array.from({ length: parts }, async (_, index) => {
      const name = `${id}/${index}`
      return incomingPart(known, name).promise.finally(() => known.incoming.delete(name))
    })
    const handler = handlers.get(method)
    if (!handler) {
      // Nobody will read these parts. Destroying each one ends its pipeline in exchange, which
      // then drains the request.
      for (const stream of streams) void stream.then(bytes => bytes.destroy())
      throw new Error(`Unknown call: ${method}`)
    }
    const bytes = await Promise.all(
      handler.streamed ? streams : streams.map(async stream => readAll(await stream)),
    )
    try {
      // The await matters: without it, finally would destroy the streams while the handler still
      // reads them.
      return await handler.answer(window, ...(putBytesBack(args, bytes) as never[]))
    } finally {
      if (handler.streamed) for (const stream of bytes as IncomingBytes[]) stream.destroy()
    }
  }

  function send(window: PageEnd, message: { id: string } | { channel: string }, value: unknown): void {
    const { outgoing } = trafficOf(window)
    const keep = (content: Uint8Array | string) => {
      const name = randomUUID()
      outgoing.set(name, content)
      return name
    }
    const bytes: Uint8Array[] = []
    const plain = takeBytesOut(value, bytes as (Uint8Array | Blob)[])
    // Two byte arrays in the value give two names in parts; with none, the field is absent.
    const whole = { ...message, value: plain, ...(bytes.length > 0 && { parts: bytes.map(keep) }) }
    const json = JSON.stringify(whole)
    window.tell(json.length < longText ? whole : { at: keep(json) })
  }

  async function receive(window: PageEnd, message: PageMessage): Promise<void> {
    const { id } = message
    const { heard, posted } = trafficOf(window)
    posted.delete(id)
    // A repeated call is dropped here, so its handler runs once and the page gets one answer.
    if (heard.has(id)) return
    heard.add(id)
    // A Set iterates in insertion order, so this drops the oldest first: at 1001 ids one goes,
    // then the loop stops.
    for (const oldest of heard) {
      if (heard.size <= callsRemembered) break
      heard.delete(oldest)
    }
    try {
      const value = await answerTo(window, message)
      // The window may have closed while the handler ran. Sending inside the try also lets a value
      // that cannot be serialised reach the page as an error.
      if (!window.closed) send(window, { id }, value)
    } catch (error) {
      if (!window.closed) window.tell({ id, error: error instanceof Error ? error.message : String(error) })
    }
  }

  return {
    handle(method, answer, streamed = false) {
      handlers.set(method, { answer, streamed })
    },
    push(window, channel, value) {
      if (!window.closed) send(window, { channel }, value)
    },
    receive(window, json) {
      const message = JSON.parse(json) as PageMessage | { at: string }
      const whole = 'at' in message ? trafficOf(window).posted.get(message.at) : message
      if (whole) void receive(window, whole)
    },
    async exchange({ method, path, key, request, response }) {
      const window = windowOf(key)
      if (!window) return void response.writeHead(403).end()
      const known = trafficOf(window)
      if (method === 'GET') {
        const content = known.outgoing.get(path)
        // Removed before it is sent, so each name serves one GET and a second gets 404.
        known.outgoing.delete(path)
        return void response.writeHead(content === undefined ? 404 : 200).end(content)
      }
      if (path === 'message') {
        const message = JSON.parse(await text(request)) as PageMessage
        if (!known.heard.has(message.id)) known.posted.set(message.id, message) // else the page said it as it left
        return void response.writeHead(204).end()
      }
      const size = Number(request.headers['content-length'])
      const bytes = Object.assign(new PassThrough({ highWaterMark: 1 << 20 }), { size })
      bytes.on('error', () => {}) // whoever reads it hears of it; nobody may be reading any more
      // Resolved before the pipeline is awaited: a part larger than the buffer finishes only if
      // someone reads it meanwhile.
      incomingPart(known, path.replace(/^part\//, '')).resolve(bytes)
      // A handler that has read enough is no failure of the sender: take in the rest and drop it.
      await pipeline(request, bytes).catch(() => request.resume())
      response.writeHead(204).end()
    },
    forget(window) {
      const known = traffic.get(window.key)
      traffic.delete(window.key)
      // Calls still waiting for a part fail here instead of hanging for good.
      for (const part of known?.incoming.values() ?? []) part.reject(new Error('The window was closed'))
    },
  }
}

async function readAll(stream: IncomingBytes): Promise<Uint8Array> {
  // The size must be known ahead. For 5 bytes in chunks of 3 and 2, the writes go to offsets 0 and
  // 3; a chunk past the end makes set throw.
  const bytes = new Uint8Array(stream.size)
  let at = 0
  for await (const chunk of stream as AsyncIterable<Uint8Array>) {
    bytes.set(chunk, at)
    at += chunk.length
  }
  return bytes
}

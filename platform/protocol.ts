import type { Readable, Writable } from 'node:stream'
import { deferred } from './deferred'

/** Where commands go and events come from: the browser itself, or one page of it. */
export interface Session {
  /** Fails when the browser refuses, dies, or takes longer than the limit (none unless given). */
  send<Answer = unknown>(method: string, params?: object, limitMs?: number): Promise<Answer>
  on<Params>(event: string, listen: (params: Params) => void): void
}

export interface Connection extends Session {
  session(id: string): Session
  /** Drops what is kept for a page that is gone. */
  forget(sessionId: string): void
  /** Settles when the browser's end of the pipe closes. */
  readonly ended: Promise<unknown>
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

interface Waiting {
  method: string
  sessionId: string
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Speaks the remote-debugging protocol over a pair of pipes: JSON messages that end with a NUL byte. */
export function connect(readable: Readable, writable: Writable): Connection {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, ((params: never) => void)[]>()
  let lastId = 0
  let open = true

  const ended = deferred<undefined>()
  function close() {
    if (!open) return
    open = false
    for (const call of waiting.values()) call.reject(new Error(`${call.method}: the browser is gone`))
    waiting.clear()
    ended.resolve(undefined)
  }
  readable.on('end', close).on('error', close).on('close', close)
  writable.on('error', close)

  const receive = (message: Message) => {
    const { id, sessionId = '', method, params } = message
    if (id === undefined) {
      for (const listen of listeners.get(`${sessionId} ${method}`) ?? []) listen(params as never)
      return
    }
    const call = waiting.get(id)
    waiting.delete(id)
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`))
    else call?.resolve(message.result)
  }
  // Split as bytes: a chunk may end inside a character.
  let parts: Buffer[] = []
  readable.on('data', (chunk: Buffer) => {
    let from = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      parts.push(chunk.subarray(from, end))
      from = end + 1
      const text = Buffer.concat(parts).toString()
      parts = []
      receive(JSON.parse(text) as Message)
    }
    if (from < chunk.length) parts.push(chunk.subarray(from))
  })

  function sessionOf(sessionId: string): Session {
    return {
      send<Answer>(method: string, params: object = {}, limitMs?: number): Promise<Answer> {
        if (!open) return Promise.reject(new Error(`${method}: the browser is gone`))
        const id = ++lastId
        const { promise, resolve, reject } = deferred<unknown>()
        waiting.set(id, { method, sessionId, resolve, reject })
        writable.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`)
        if (limitMs === undefined) return promise as Promise<Answer>
        const timer = setTimeout(() => {
          waiting.delete(id)
          reject(new Error(`${method} took longer than ${limitMs} ms`))
        }, limitMs)
        return promise.finally(() => clearTimeout(timer)) as Promise<Answer>
      },
      on(event, listen) {
        const key = `${sessionId} ${event}`
        listeners.set(key, [...(listeners.get(key) ?? []), listen])
      },
    }
  }

  return {
    ...sessionOf(''),
    session: sessionOf,
    forget(sessionId) {
      for (const key of listeners.keys()) if (key.startsWith(`${sessionId} `)) listeners.delete(key)
      for (const [id, call] of waiting) {
        if (call.sessionId !== sessionId) continue
        waiting.delete(id)
        call.reject(new Error(`${call.method}: the page is gone`))
      }
    },
    ended: ended.promise,
  }
}

/*
 * Keeps the open server-sent event responses in one set and writes the same text to each of them.
 * Chat messages are trimmed to their limits, tool changes go out as a fixed event, and both share
 * one sender with the heartbeat. The size of the set drives the rest: each change is reported to
 * the callback, and the timer runs only while a stream is open.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { ChannelMessage } from '../../bridge/animate'
import { fieldsOf } from '../calls'

const HEARTBEAT_MS = 20_000
const LONGEST_TEXT = 20_000
const LONGEST_META = 200
const META_KEY = /^[A-Za-z0-9_]{1,32}$/

/** Streams of events for the assistants that listen. */
export class EventChannel {
  readonly #streams = new Set<ServerResponse>()
  readonly #onCount: (count: number) => void
  #heartbeat: NodeJS.Timeout | undefined

  constructor(onCount: (count: number) => void = () => {}) {
    this.#onCount = onCount
  }

  get channelListenerCount(): number {
    return this.#streams.size
  }

  open(request: IncomingMessage, response: ServerResponse): void {
    response.writeHead(200, {
      'content-type': 'text/event-stream',
      'cache-control': 'no-store',
      connection: 'keep-alive',
      'x-accel-buffering': 'no',
    })
    response.write(': connected\n\n')
    this.#streams.add(response)
    this.#onCount(this.#streams.size)
    // One timer serves all streams, so a second listener starts none. Clients skip lines that
    // begin with a colon, and unref keeps the timer from holding the process open.
    this.#heartbeat ??= setInterval(() => this.#send(': ping\n\n'), HEARTBEAT_MS).unref()
    const drop = () => this.#drop(response)
    // Several of these can fire for one connection; only the first finds the stream in the set, so
    // the count is reported once.
    request.on('close', drop)
    response.on('close', drop)
    response.on('error', drop)
  }

  /** Passes a person's chat message on to whoever listens. */
  pushChannelMessage(message: ChannelMessage): { listeners: number } {
    const { text, meta, clipId, chatId } = fieldsOf(message)
    const content = String(text ?? '').slice(0, LONGEST_TEXT)
    if (content.trim()) {
      const entries = Object.entries(fieldsOf(meta)).flatMap(([key, value]) =>
        META_KEY.test(key) && typeof value === 'string' ? [[key, value.slice(0, LONGEST_META)] as const] : [],
      )
      // The ids are spread last, so they win over meta entries named clip_id or chat_id.
      this.#sendEvent({
        content,
        meta: {
          ...Object.fromEntries(entries),
          ...(typeof clipId === 'string' && { clip_id: clipId.slice(0, 64) }),
          ...(typeof chatId === 'string' && { chat_id: chatId.slice(0, 80) }),
        },
      })
    }
    // Counts the open streams even when the text was blank and nothing was sent.
    return { listeners: this.#streams.size }
  }

  announceToolsChanged(): void {
    this.#sendEvent({ event: 'tools_changed' })
  }

  #sendEvent(event: object): void {
    this.#send(`data: ${JSON.stringify(event)}\n\n`)
  }

  #send(lines: string): void {
    for (const stream of this.#streams) {
      if (stream.writable) stream.write(lines)
      else this.#drop(stream)
    }
  }

  #drop(stream: ServerResponse): void {
    if (!this.#streams.delete(stream)) return
    this.#onCount(this.#streams.size)
    if (this.#streams.size > 0) return
    clearInterval(this.#heartbeat)
    this.#heartbeat = undefined
  }
}

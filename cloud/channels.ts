/*
 * Sends events to open pages over long-lived streams in the server-sent events format. A page
 * opens its stream first, then subscribes it to channels; publish walks the open connections and
 * writes to those that asked for the channel. The map of connections is the state they share, and
 * an entry leaves it when its stream closes.
 */
import { PassThrough } from 'node:stream'
import { Refusal } from './refusal'

const heartbeatMs = 25_000

interface Connection {
  stream: PassThrough
  /** Channel name to the session that asked for it. */
  channels: Map<string, string>
}

/** Carries events of named channels to the pages that listen, one stream for each page. */
export class Channels {
  private readonly connections = new Map<string, Connection>()
  /**
   * Without unref this timer alone would keep the process running.
   */
  private readonly heartbeat = setInterval(() => this.keepAlive(), heartbeatMs).unref()

  /** Whether a session may still hear a channel. */
  constructor(private readonly mayHear: (sessionId: string, channel: string) => boolean) {}

  open(uid: string): PassThrough {
    if (this.connections.has(uid)) throw new Refusal(409, 'That connection is open already.')
    const stream = new PassThrough()
    this.connections.set(uid, { stream, channels: new Map() })
    stream.on('close', () => this.connections.delete(uid))
    // A line that begins with a colon is a comment in this format, so listeners skip it.
    stream.write(': connected\n\n')
    return stream
  }

  subscribe(uid: string, channel: string, sessionId: string): void {
    const connection = this.connections.get(uid)
    if (!connection) throw new Refusal(404, 'That connection is not open.')
    // Asking for the same channel again replaces the session, and publish then checks the latest
    // one.
    connection.channels.set(channel, sessionId)
  }

  unsubscribe(uid: string, channel: string): void {
    this.connections.get(uid)?.channels.delete(channel)
  }

  publish(channel: string, payload: Record<string, unknown>): void {
    for (const { stream, channels } of this.connections.values()) {
      const sessionId = channels.get(channel)
      if (sessionId === undefined) continue
      // The right is checked again at each event, so a session that lost it is dropped without
      // having to unsubscribe.
      if (this.mayHear(sessionId, channel)) stream.write(`data: ${JSON.stringify({ channel, payload })}\n\n`)
      else channels.delete(channel)
    }
  }

  close(): void {
    clearInterval(this.heartbeat)
    for (const { stream } of this.connections.values()) stream.end()
  }

  private keepAlive(): void {
    for (const { stream } of this.connections.values()) stream.write(': still here\n\n')
  }
}

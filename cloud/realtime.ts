import { PassThrough } from 'node:stream'
import { bearerOf, isMember } from './access'
import { callerOf, sessionCaller } from './accounts/sessions'
import type { Cloud } from './cloud'
import { Refusal } from './refusal'
import { type App, fields, text } from './shapes'

const heartbeatMs = 25_000

interface Connection {
  stream: PassThrough
  /** Channel name to the session that asked for it. */
  channels: Map<string, string>
}

/** Carries events of named channels to the pages that listen, one stream for each page. */
export class Channels {
  private readonly connections = new Map<string, Connection>()
  private readonly heartbeat = setInterval(() => this.keepAlive(), heartbeatMs).unref()

  /** Whether a session may still hear a channel. */
  constructor(private readonly mayHear: (sessionId: string, channel: string) => boolean) {}

  open(uid: string): PassThrough {
    if (this.connections.has(uid)) throw new Refusal(409, 'That connection is open already.')
    const stream = new PassThrough()
    this.connections.set(uid, { stream, channels: new Map() })
    stream.on('close', () => this.connections.delete(uid))
    stream.write(': connected\n\n')
    return stream
  }

  subscribe(uid: string, channel: string, sessionId: string): void {
    const connection = this.connections.get(uid)
    if (!connection) throw new Refusal(404, 'That connection is not open.')
    connection.channels.set(channel, sessionId)
  }

  unsubscribe(uid: string, channel: string): void {
    this.connections.get(uid)?.channels.delete(channel)
  }

  publish(channel: string, payload: Record<string, unknown>): void {
    for (const { stream, channels } of this.connections.values()) {
      const sessionId = channels.get(channel)
      if (sessionId === undefined) continue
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

/** Channels are named `org/{workspace}/…` and belong to the members of that workspace. */
export function mayHear(cloud: Cloud, sessionId: string, channel: string): boolean {
  const caller = sessionCaller(cloud, sessionId)
  const workspaceId = /^org\/([^/]+)\//.exec(channel)?.[1]
  return caller !== null && workspaceId !== undefined && isMember(cloud, caller.accountId, workspaceId)
}

export function realtimeRoutes(app: App, cloud: Cloud): void {
  const uid = text({ min: 16, max: 100 })
  const subscription = fields({ uid, channel: text({ max: 500 }) })

  // An event stream can't carry a token, so it is silent until a signed-in subscription names it.
  app.get('/__transmit/events', { schema: { querystring: fields({ uid }) } }, (request, reply) =>
    reply
      .type('text/event-stream')
      .header('cache-control', 'no-cache, no-transform')
      .send(cloud.channels.open(request.query.uid)),
  )

  app.post('/__transmit/subscribe', { schema: { body: subscription } }, request => {
    const { uid, channel } = request.body
    const caller = callerOf(cloud, bearerOf(request))
    if (!caller) throw new Refusal(401, 'Please sign in.')
    if (!mayHear(cloud, caller.sessionId, channel))
      throw new Refusal(403, 'You can’t listen to that channel.')
    cloud.channels.subscribe(uid, channel, caller.sessionId)
    return { ok: true }
  })

  app.post('/__transmit/unsubscribe', { schema: { body: subscription } }, request => {
    cloud.channels.unsubscribe(request.body.uid, request.body.channel)
    return { ok: true }
  })
}

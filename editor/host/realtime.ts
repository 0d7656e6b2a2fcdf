import { apiBaseConfig, currentEditorShell } from '../services/editorShell'

type Listener = (payload: unknown) => void

/** One stream to the server carries every channel of the page. */
interface Connection {
  stream: EventSource
  /** Names the stream in subscriptions. */
  uid: string
}

const longestPauseMs = 30_000
const firstPauseMs = 2000
/** Where a server under development listens. */
const developmentOrigin = 'http://localhost:3333'

const channels = new Map<string, Set<Listener>>()
const connectHooks = new Set<() => void>()
const reconnectHooks = new Set<() => void>()
let connection: Connection | null = null
let connected = false
let failures = 0
let reconnectTimer: ReturnType<typeof setTimeout> | undefined

/** Listens to named channels of the server. */
export function useRealtimeChannel() {
  return {
    subscribe,
    disconnect: disconnectRealtime,
    /** Called at every opening of the stream, and soon when it is open already. */
    onConnect(hook: () => void) {
      connectHooks.add(hook)
      if (connected) queueMicrotask(() => run([hook]))
      return () => void connectHooks.delete(hook)
    },
    /** Called when the stream is back after a failure: something may have been missed. */
    onReconnect(hook: () => void) {
      reconnectHooks.add(hook)
      return () => void reconnectHooks.delete(hook)
    },
    get connected() {
      return connected
    },
  }
}

function subscribe(channel: string, listener: Listener): () => void {
  const listeners = channels.get(channel) ?? new Set()
  channels.set(channel, listeners.add(listener))
  if (!connection) connectRealtime()
  else if (connected) send('subscribe', channel)
  return () => {
    if (!listeners.delete(listener) || listeners.size > 0) return
    channels.delete(channel)
    send('unsubscribe', channel)
  }
}

function connectRealtime(): void {
  if (connection || !accessToken()) return
  const uid = crypto.randomUUID()
  const address = `${streamOrigin()}/__transmit/events?uid=${uid}`
  const stream = new EventSource(address, { withCredentials: true })
  connection = { stream, uid }
  stream.onopen = () => {
    const isBack = !connected && failures > 0
    connected = true
    failures = 0
    for (const channel of channels.keys()) send('subscribe', channel)
    run(connectHooks)
    if (isBack) run(reconnectHooks)
  }
  stream.onmessage = ({ data }) => deliver(String(data))
  stream.onerror = () => {
    stream.close()
    connection = null
    connected = false
    const pauseMs = Math.min(firstPauseMs * 2 ** failures, longestPauseMs)
    failures++
    clearTimeout(reconnectTimer)
    reconnectTimer = setTimeout(connectRealtime, pauseMs)
  }
}

function deliver(data: string): void {
  try {
    const { channel, payload } = JSON.parse(data) as { channel: string; payload: unknown }
    for (const listener of [...(channels.get(channel) ?? [])]) listener(payload)
  } catch {
    // not for us, or a listener failed; the next event is heard all the same
  }
}

function disconnectRealtime(): void {
  clearTimeout(reconnectTimer)
  for (const channel of channels.keys()) send('unsubscribe', channel)
  channels.clear()
  connection?.stream.close()
  connection = null
  connected = false
  failures = 0
}

function send(action: 'subscribe' | 'unsubscribe', channel: string): void {
  if (!connection) return
  const token = accessToken()
  fetch(`${realtimeApiOrigin()}/__transmit/${action}`, {
    method: 'POST',
    credentials: 'include',
    headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
    body: JSON.stringify({ uid: connection.uid, channel }),
  }).catch(() => undefined) // the next opening of the stream subscribes again
}

function run(hooks: Iterable<() => void>): void {
  for (const hook of hooks) {
    try {
      hook()
    } catch {
      // the others still run
    }
  }
}

/** Null while the connection has to fetch one first. */
function accessToken(): string | null {
  const headers = currentEditorShell()?.connection.getAuthHeaders?.()
  if (headers instanceof Promise) headers.catch(() => undefined)
  if (!headers || headers instanceof Promise) return null
  return (headers.Authorization ?? headers.authorization ?? '').replace(/^bearer\s+/i, '') || null
}

/**
 * A browser keeps at most six connections to a host, and every window's stream holds one for good. On this
 * machine the streams get a host name of their own, so that the windows' other requests always find one.
 */
const streamOrigin = () => realtimeApiOrigin().replace(/^(http:\/\/)localhost(?=:|$)/, '$1events.localhost')

export function realtimeApiOrigin(): string {
  const { apiBase } = apiBaseConfig().public
  return apiBase ? apiBase.replace(/\/api\/v\d+\/?$/, '') : developmentOrigin
}

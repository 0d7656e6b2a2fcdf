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
let isConnecting = false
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
  if (!connection) void connectRealtime()
  else if (connected) void send('subscribe', channel)
  return () => {
    if (!listeners.delete(listener) || listeners.size > 0) return
    channels.delete(channel)
    void send('unsubscribe', channel)
  }
}

async function connectRealtime(): Promise<void> {
  if (connection || isConnecting) return
  isConnecting = true
  const headers = await authHeaders()
  isConnecting = false
  if (channels.size === 0) return
  if (headers) openStream()
  else reconnectLater() // signed out, or the session can't be renewed just now
}

function openStream(): void {
  const uid = crypto.randomUUID()
  const address = `${streamOrigin()}/__transmit/events?uid=${uid}`
  const stream = new EventSource(address, { withCredentials: true })
  connection = { stream, uid }
  stream.onopen = () => {
    const isBack = !connected && failures > 0
    connected = true
    failures = 0
    for (const channel of channels.keys()) void send('subscribe', channel)
    run(connectHooks)
    if (isBack) run(reconnectHooks)
  }
  stream.onmessage = ({ data }) => deliver(String(data))
  stream.onerror = breakOff
}

/** The next stream subscribes to everything again. */
function breakOff(): void {
  connection?.stream.close()
  connection = null
  connected = false
  reconnectLater()
}

function reconnectLater(): void {
  const pauseMs = Math.min(firstPauseMs * 2 ** failures, longestPauseMs)
  failures++
  clearTimeout(reconnectTimer)
  reconnectTimer = setTimeout(() => void connectRealtime(), pauseMs)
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
  for (const channel of channels.keys()) void send('unsubscribe', channel)
  channels.clear()
  connection?.stream.close()
  connection = null
  connected = false
  failures = 0
}

async function send(action: 'subscribe' | 'unsubscribe', channel: string): Promise<void> {
  const asking = connection
  if (!asking) return
  const headers = await authHeaders()
  const answer = await fetch(`${realtimeApiOrigin()}/__transmit/${action}`, {
    method: 'POST',
    credentials: 'include',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify({ uid: asking.uid, channel }),
  }).catch(() => null)
  // A stream that may not be heard on a channel is of no use, unless the channel is not ours to hear.
  const isDeaf = action === 'subscribe' && !answer?.ok && answer?.status !== 403
  if (isDeaf && connection === asking && channels.has(channel)) breakOff()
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

/** Null for a person who is not signed in. A token that has run out is renewed first. */
async function authHeaders(): Promise<{ Authorization: string } | null> {
  try {
    const headers = await currentEditorShell()?.connection.getAuthHeaders?.()
    const token = (headers?.Authorization ?? headers?.authorization ?? '').replace(/^bearer\s+/i, '')
    return token ? { Authorization: `Bearer ${token}` } : null
  } catch {
    return null
  }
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

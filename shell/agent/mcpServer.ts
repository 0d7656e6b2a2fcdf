/*
 * Runs an HTTP server on the loopback address that passes JSON-RPC bodies to the message handler
 * and hands listeners over to the event channel. At the start it settles the token, binds a port
 * and only then writes both to the configuration file, so the address found there is already being
 * served. Requests pass their checks in a fixed order: origin, health, token, channel, method,
 * body. Health comes before the token check because it must answer without one.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import type { EventChannel } from './eventChannel'
import { MCP_CONFIG_PATH, readMcpConfig, writeMcpConfig } from './mcpConfig'
import { handleMcpMessage, type McpDeps } from './mcpMessages'

const PREFERRED_PORT = 4319
const HOST = '127.0.0.1'
const BODY_LIMIT = 8 * 1024 * 1024
const SHORTEST_TOKEN = 32
const LOOPBACK_ORIGIN = /^https?:\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/

interface McpAddress {
  url: string
  token: string
}

/** Opens the endpoint through which assistants on this machine drive the editor. */
export async function startMcpServer(
  deps: McpDeps,
  channel: EventChannel,
  configPath = MCP_CONFIG_PATH,
): Promise<McpAddress & { server: Server }> {
  // A stored token of 32 characters or more is kept across restarts, so assistants that already
  // hold it still get in. Otherwise 32 random bytes become 64 hex digits.
  const known = (await readMcpConfig(configPath)).token
  const token =
    typeof known === 'string' && known.length >= SHORTEST_TOKEN ? known : randomBytes(32).toString('hex')
  const server = createServer((request, response) => {
    // Nothing awaits this promise, so a rejection has to be caught here. Headers may already be
    // out by then, which is why the connection is cut and no error is sent.
    answer(deps, channel, token, request, response).catch(() => response.destroy())
  })
  server.keepAliveTimeout = 0 // an assistant that thinks for a while finds its connection as it left it
  // If the preferred port can't be bound, port 0 lets the system choose a free one; the real
  // number is read back below.
  await listen(server, PREFERRED_PORT).catch(() => listen(server, 0))
  const { port } = server.address() as AddressInfo
  const url = `http://${HOST}:${port}/mcp`
  const { appVersion, tools, instructions } = deps
  await writeMcpConfig({ url, token, port, appVersion, tools, instructions }, configPath)
  return { url, token, server }
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((done, fail) => {
    server.once('error', fail)
    server.listen(port, HOST, () => {
      // Without this, a later server error would vanish into a promise that is already settled.
      server.off('error', fail)
      done()
    })
  })
}

async function answer(
  deps: McpDeps,
  channel: EventChannel,
  token: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { method, url = '/', headers } = request
  // A web page can reach this port too, but it can't hide where it comes from.
  if (headers.origin !== undefined && !LOOPBACK_ORIGIN.test(headers.origin)) {
    return refuse(request, response, 403, 'forbidden origin')
  }
  if (method === 'GET' && url.startsWith('/health')) {
    const nonce = new URL(url, `http://${HOST}`).searchParams.get('nonce')
    if (nonce) response.setHeader('x-tovu-proof', proofOf(token, request.socket, nonce))
    return sendJson(response, 200, { ok: true, ready: deps.ready, version: deps.appVersion })
  }
  if (!isSame(headers.authorization, `Bearer ${token}`)) return refuse(request, response, 401, 'unauthorized')
  if (method === 'GET' && url.startsWith('/channel')) return channel.open(request, response)
  if (method !== 'POST') return refuse(request, response, 405, 'method not allowed')

  let message: unknown
  try {
    message = JSON.parse(await bodyOf(request))
  } catch {
    const error = { code: -32700, message: 'Parse error' }
    return end(request, response, 400, { jsonrpc: '2.0', id: null, error })
  }
  if (Array.isArray(message)) {
    // Entries are handled one after another, so a tool call ends before the next begins and
    // answers keep the order of the batch.
    const answers: object[] = []
    for (const entry of message) {
      const answered = await handleMcpMessage(deps, entry)
      if (answered) answers.push(answered)
    }
    return sendJson(response, 200, answers)
  }
  const answered = await handleMcpMessage(deps, message)
  if (answered) sendJson(response, 200, answered)
  else response.writeHead(202).end()
}

/** By this the connector script knows the editor before it sends the token: it works out the same for its connection. */
const proofOf = (token: string, { remoteAddress, remotePort, localPort }: Socket, nonce: string) =>
  createHmac('sha256', token).update(`${remoteAddress}:${remotePort} ${localPort} ${nonce}`).digest('hex')

/** Takes equally long wherever the difference is. */
function isSame(given = '', wanted: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(wanted)]
  // The lengths are compared first because timingSafeEqual throws when they differ.
  return one.length === other.length && timingSafeEqual(one, other)
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  let text = ''
  request.setEncoding('utf8')
  // By default, leaving the loop early destroys the request and its socket, and the 400 for an
  // oversized message could not be sent.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    text += chunk
    if (text.length > BODY_LIMIT) throw new Error('The message is too large.')
  }
  return text
}

function refuse(request: IncomingMessage, response: ServerResponse, status: number, error: string): void {
  end(request, response, status, { error })
}

/** Answers for good: what still comes of the request is not read. */
function end(request: IncomingMessage, response: ServerResponse, status: number, content: object): void {
  // Unread body bytes would stand in the way of the next request on this connection, so it is
  // closed after the answer.
  if (!request.complete) response.setHeader('connection', 'close')
  sendJson(response, status, content)
}

function sendJson(response: ServerResponse, status: number, content: object): void {
  // The length header counts bytes, not characters: "é" is one character but two bytes.
  const text = JSON.stringify(content)
  response.writeHead(status, {
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(text),
  })
  response.end(text)
}

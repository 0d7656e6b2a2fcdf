#!/usr/bin/env node
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { Agent, request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

/**
 * Joins an assistant, which speaks over this program's input and output, to the editor's endpoint. The editor
 * may start, end and start again meanwhile: until it is there, its last catalogue answers for it.
 */

const configPath = process.env.TOVU_MALLO_MCP_CONFIG || join(homedir(), '.tovu-mallo', 'mcp.json')
const listenAgainMs = 2000
const proofWithinMs = 10_000
const notOpen = 'Tovu-Mallo is not open. Ask the user to launch it (and sign in) before editing a video.'

function readConfig() {
  try {
    return JSON.parse(readFileSync(configPath, 'utf8'))
  } catch {
    return {}
  }
}

const write = message => process.stdout.write(`${JSON.stringify(message)}\n`)

/**
 * Opens a connection whose other end has proved that it knows the token, without telling it: while the editor is
 * closed, anyone on this computer may listen at its port. The proof is good for this connection only, or they could have
 * it from the editor: from one that listens at another port, or that starts while we wait for their answer.
 */
async function connectToEditor(url, token) {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  try {
    const nonce = randomBytes(32).toString('hex')
    const signal = AbortSignal.timeout(proofWithinMs)
    const asking = request(new URL(`/health?nonce=${nonce}`, url), { agent, signal }).end()
    const [answer] = await once(asking, 'response')
    const { localAddress, localPort, remotePort } = answer.socket
    const proof = createHmac('sha256', token)
      .update(`${localAddress}:${localPort} ${remotePort} ${nonce}`)
      .digest()
    answer.resume()
    await once(asking, 'close') // the connection is free again
    const given = Buffer.from(String(answer.headers['x-tovu-proof']), 'hex')
    if (given.length === proof.length && timingSafeEqual(given, proof)) return agent
    throw new Error('Another program listens where the editor did.')
  } catch (error) {
    agent.destroy()
    throw error
  }
}

/** An answer may take as long as a render does, so there is no time limit. */
async function ask(method, path, body) {
  const { url, token } = readConfig()
  if (!url) throw new Error('The editor has not run yet.')
  const agent = await connectToEditor(url, token)
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    connection: 'close',
  }
  return new Promise((answer, fail) => {
    const asking = request(new URL(path, url), { method, headers, agent }, answer).on('error', fail)
    // A new connection could lead to somebody else.
    if (asking.reusedSocket) asking.end(body)
    else asking.destroy(new Error('The editor has just closed.'))
  })
}

async function forward(line) {
  const response = await ask('POST', '/mcp', line)
  let text = ''
  for await (const chunk of response.setEncoding('utf8')) text += chunk
  if (response.statusCode === 202) return
  if (![200, 400].includes(response.statusCode)) throw new Error(`The editor refused: ${text}`)
  process.stdout.write(`${text}\n`)
}

/** What an assistant needs to hear while the editor is not running. */
function answerAlone(message) {
  const { id, method, params } = message
  if (id === undefined) return
  const { tools = [], instructions = '', appVersion = '0.0.0' } = readConfig()
  const results = {
    initialize: () => ({
      protocolVersion: params?.protocolVersion || '2025-06-18',
      capabilities: { tools: { listChanged: true }, experimental: { 'claude/channel': {} } },
      serverInfo: { name: 'tovu-mallo', title: 'Tovu-Mallo', version: appVersion },
      instructions,
    }),
    ping: () => ({}),
    'tools/list': () => ({
      tools: tools.map(({ readOnly, billed, ...tool }) => ({
        ...tool,
        annotations: { ...(readOnly && { readOnlyHint: true }), ...(billed && { openWorldHint: true }) },
      })),
    }),
    'tools/call': () => ({ content: [{ type: 'text', text: notOpen }], isError: true }),
  }
  const result = Object.hasOwn(results, method) && results[method]()
  const error = { code: -32601, message: `Unknown method "${method}".` }
  write({ jsonrpc: '2.0', id, ...(result ? { result } : { error }) })
}

async function hear(line) {
  if (!line.trim()) return
  try {
    await forward(line)
  } catch (failure) {
    try {
      for (const message of [JSON.parse(line)].flat()) answerAlone(message)
    } catch {
      const error = { code: -32700, message: `Parse error (${failure.message})` }
      write({ jsonrpc: '2.0', id: null, error })
    }
  }
}

function tell(event) {
  const isNews = event.event === 'tools_changed'
  const method = isNews ? 'notifications/tools/list_changed' : 'notifications/claude/channel'
  write({ jsonrpc: '2.0', method, ...(!isNews && { params: event }) })
}

/** Passes the editor's own messages on, for as long as the assistant listens. */
async function listen() {
  let wasAway = false
  for (;;) {
    try {
      const stream = await ask('GET', '/channel')
      if (stream.statusCode !== 200) throw new Error('not heard')
      if (wasAway) tell({ event: 'tools_changed' }) // it may be another version now
      for await (const line of createInterface({ input: stream })) {
        if (line.startsWith('data: ')) tell(JSON.parse(line.slice('data: '.length)))
      }
    } catch {
      // The editor is closed.
    }
    wasAway = true
    await new Promise(resolve => setTimeout(resolve, listenAgainMs))
  }
}

const underway = new Set()
createInterface({ input: process.stdin })
  .on('line', line => {
    const work = hear(line).finally(() => underway.delete(work))
    underway.add(work)
  })
  .on('close', async () => {
    await Promise.all(underway)
    process.exit(0)
  })
void listen()

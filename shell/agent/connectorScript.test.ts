import { spawn } from 'node:child_process'
import { createHmac } from 'node:crypto'
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../testing/temporary'
import { SCRIPT_FILE } from './connectorScript'
import { EventChannel } from './eventChannel'
import { writeMcpConfig } from './mcpConfig'
import { startMcpServer } from './mcpServer'

const closed = (server: Server) => {
  server.closeAllConnections()
  server.close()
}

async function editor() {
  const config = join(await temporaryFolder(), 'mcp.json')
  const deps = {
    tools: [],
    instructions: '',
    ready: true,
    appVersion: '2.0.0',
    call: async (name: string) => ({ ok: true as const, summary: `The editor did ${name}.` }),
  }
  const started = await startMcpServer(deps, new EventChannel(), config)
  onTestFinished(() => closed(started.server))
  return { ...started, config }
}

/** What an assistant reads when it asks for something private. */
async function answerToAssistant(config: string): Promise<string> {
  const script = spawn(process.execPath, [join(import.meta.dirname, '../../bin', SCRIPT_FILE)], {
    env: { ...process.env, TOVU_MALLO_MCP_CONFIG: config },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const call = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'private' } }
  script.stdin.end(`${JSON.stringify(call)}\n`)
  return text(script.stdout)
}

test('an assistant reaches the editor', async () => {
  expect(await answerToAssistant((await editor()).config)).toContain('The editor did private.')
})

interface Known {
  url: string
  token: string
  /** Of whoever listens where the editor did. */
  port: number
}
const nonceOf = ({ url = '' }: IncomingMessage) => new URL(url, 'http://x').searchParams.get('nonce')

test.each<{ who: string; answering: (known: Known) => RequestListener }>([
  {
    who: 'says yes to everything',
    answering: () => (_request, response) => void response.end('{"ok":true}'),
  },
  {
    who: 'passes the question on to the editor, at its new port',
    answering:
      ({ url }) =>
      async (request, response) => {
        const { headers } = await fetch(new URL(request.url ?? '', url))
        response.setHeader('x-tovu-proof', headers.get('x-tovu-proof') ?? '').end()
      },
  },
  {
    who: 'took the port right after the editor had proved itself',
    answering:
      ({ token, port }) =>
      (request, response) => {
        const proof = createHmac('sha256', token).update(`${port} ${nonceOf(request)}`)
        response.setHeader('x-tovu-proof', proof.digest('hex')).setHeader('connection', 'close').end()
      },
  },
])('a stranger who $who hears neither token nor question', async ({ answering }) => {
  const { url, token, config } = await editor()
  const heard: string[] = []
  const stranger = createServer()
  await new Promise<void>(done => stranger.listen(0, '127.0.0.1', done))
  onTestFinished(() => closed(stranger))
  const { port } = stranger.address() as AddressInfo
  const answer = answering({ url, token, port })
  stranger.on('request', async (request, response) => {
    heard.push(JSON.stringify([request.url, request.headers, await text(request)]))
    answer(request, response)
  })
  await writeMcpConfig({ url: `http://127.0.0.1:${port}/mcp` }, config)

  expect(await answerToAssistant(config)).toContain('Tovu-Mallo is not open')
  expect(heard).not.toEqual([])
  expect(heard.filter(words => words.includes(token) || words.includes('private'))).toEqual([])
})

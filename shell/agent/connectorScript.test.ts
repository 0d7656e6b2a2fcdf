/*
 * Runs the connector script as a child process, as an assistant would, and checks whom it entrusts
 * with the token and the question. The first test lets it reach a real server started by editor().
 * The others write the address of a stranger's server into the config file that the script reads,
 * each stranger answering the request for a proof in its own way. Everything the stranger hears is
 * recorded and searched for the token and for the word "private".
 */
import { spawn } from 'node:child_process'
import { createHmac } from 'node:crypto'
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerResponse,
} from 'node:http'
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
  // Cuts connections that are kept alive, since close alone leaves busy ones open and the server
  // would linger after the test.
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
    // The reply repeats the name of the tool, so finding it in the output proves that the question
    // got through to the editor.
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
  // One message is one line. Ending the input tells the script that nothing more will come, and
  // text waits until its output has closed.
  script.stdin.end(`${JSON.stringify(call)}\n`)
  return text(script.stdout)
}

test('an assistant reaches the editor', async () => {
  expect(await answerToAssistant((await editor()).config)).toContain('The editor did private.')
})

interface Stranger {
  editor: { url: string; token: string; server: Server }
  /** Listens where the editor did. */
  server: Server
}
const listen = (server: Server, port: number) =>
  new Promise<void>(done => server.listen(port, '127.0.0.1', done))

/** Has the editor prove itself, and passes that on. */
async function askEditor(url: string, { url: path = '' }: IncomingMessage, response: ServerResponse) {
  // Only the path with its query is passed on, over a new connection. The editor thus sees a
  // client port other than the one the script used.
  const { headers } = await fetch(new URL(path, url))
  response.setHeader('x-tovu-proof', headers.get('x-tovu-proof') ?? '').end()
}

test.each<{ who: string; answering: (stranger: Stranger) => RequestListener }>([
  {
    who: 'says yes to everything',
    answering: () => (_request, response) => void response.end('{"ok":true}'),
  },
  {
    who: 'passes the question on to the editor, at its new port',
    answering:
      ({ editor }) =>
      (request, response) =>
        askEditor(editor.url, request, response),
  },
  {
    who: 'leaves the port to the editor, and then passes on what it was asked before',
    answering({ editor, server }) {
      const port = (server.address() as AddressInfo).port
      let start: Promise<void> | undefined
      return async (request, response) => {
        // Kept in a variable so that the ports are exchanged once, and a later request waits for
        // the same exchange. Closing a server ends its listening but spares the connection of the
        // request in progress, which can still be answered.
        start ??= new Promise(done => {
          server.close()
          editor.server.close(() => done(listen(editor.server, port)))
        })
        await start
        await askEditor(`http://127.0.0.1:${port}`, request, response)
      }
    },
  },
  {
    who: 'took the port right after the editor had proved itself',
    answering:
      ({ editor }) =>
      ({ url = '', socket }, response) => {
        const nonce = new URL(url, editor.url).searchParams.get('nonce')
        const connection = `${socket.remoteAddress}:${socket.remotePort} ${socket.localPort}`
        const proof = createHmac('sha256', editor.token).update(`${connection} ${nonce}`)
        // The proof is right, but its connection closes with the answer. Whatever the script sends
        // next needs a new connection, and the test expects neither token nor question on it.
        response.setHeader('x-tovu-proof', proof.digest('hex')).setHeader('connection', 'close').end()
      },
  },
])('a stranger who $who hears neither token nor question', async ({ answering }) => {
  const { config, ...known } = await editor()
  const heard: string[] = []
  const stranger = createServer()
  await listen(stranger, 0)
  onTestFinished(() => closed(stranger))
  const { port } = stranger.address() as AddressInfo
  const answer = answering({ editor: known, server: stranger })
  stranger.on('request', async (request, response) => {
    // Address, headers and body are all recorded before the answer goes out, since a secret could
    // travel in any of them.
    heard.push(JSON.stringify([request.url, request.headers, await text(request)]))
    answer(request, response)
  })
  await writeMcpConfig({ url: `http://127.0.0.1:${port}/mcp` }, config)

  // Even when it turns the stranger down, the script answers the request under its id, so the
  // assistant is not left waiting.
  expect(await answerToAssistant(config)).toContain('"id":1')
  // Without this check the next one would also pass if the script had never contacted the
  // stranger.
  expect(heard).not.toEqual([])
  expect(heard.filter(words => words.includes(known.token) || words.includes('private'))).toEqual([])
})

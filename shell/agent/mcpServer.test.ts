/*
 * Drives the real server over HTTP on the loopback address, with a stub in place of the editor.
 * One helper starts the endpoint on a temporary configuration file, records the tool calls that
 * get through and closes the server when the test finishes. Each call of it builds its own server
 * and channel, so no listener or recorded call carries over from one test to the next.
 */
import { readFile, stat, writeFile } from 'node:fs/promises'
import type { Server } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentAnswer } from '../../bridge/agent'
import { temporaryFolder } from '../testing/temporary'
import { EventChannel } from './eventChannel'
import type { McpDeps } from './mcpMessages'
import { startMcpServer } from './mcpServer'

const tool = {
  name: 'look',
  title: 'Look',
  description: '',
  inputSchema: { type: 'object' },
  readOnly: true,
  billed: false,
}

async function endpoint(answer: AgentAnswer = { ok: true, summary: 'Done.' }, isReady = true) {
  // The subfolder is not made here, so starting the server also has to create it.
  const config = join(await temporaryFolder(), 'deep/mcp.json')
  const called: unknown[] = []
  const deps: McpDeps = {
    tools: [tool],
    instructions: 'Be kind.',
    ready: isReady,
    appVersion: '2.0.0',
    async call(name, args) {
      // Recorded before answering, so a test can tell a call that never arrived from one with
      // other arguments.
      called.push([name, args])
      return answer
    },
  }
  const channel = new EventChannel()
  const { url, token, server } = await startMcpServer(deps, channel, config)
  onTestFinished(() => closed(server))
  const headers = { authorization: `Bearer ${token}` }
  return {
    url,
    token,
    config,
    channel,
    called,
    headers,
    async post(body: unknown): Promise<{ status: number; answer: unknown }> {
      // Strings go out as they stand; anything else, null included, is turned into JSON first.
      const text = typeof body === 'string' ? body : JSON.stringify(body)
      const response = await fetch(url, { method: 'POST', headers, body: text })
      const answered = await response.text()
      // A 202 comes with an empty body, and JSON.parse would throw on that; the empty text is
      // handed back instead.
      return { status: response.status, answer: answered && JSON.parse(answered) }
    },
  }
}

function closed(server: Server): void {
  // Closing the server alone would wait for connections still in use, such as an open event
  // stream.
  server.closeAllConnections()
  server.close()
}

const message = (method: string, params?: object) => ({ jsonrpc: '2.0', id: 7, method, params })
const callOf = (params: object) => message('tools/call', params)

test('the configuration file tells where to connect, to its owner only, and keeps what others wrote', async () => {
  const { url, token, config } = await endpoint()
  expect(JSON.parse(await readFile(config, 'utf8'))).toMatchObject({ url, token, appVersion: '2.0.0' })
  // The mask leaves the nine permission bits; 0o600 lets the owner read and write and gives others
  // nothing.
  expect((await stat(config)).mode & 0o777).toBe(0o600)

  // A token of 31 characters is one short of the minimum, so a new one has to be made: 32 random
  // bytes, or 64 hex digits. The field "mine" must outlive the rewrite, because new fields are
  // laid over the old ones.
  await writeFile(config, JSON.stringify({ token: 'x'.repeat(31), mine: 1 }))
  const deps = { tools: [], instructions: '', ready: false, appVersion: '', call: async () => tool as never }
  const renewed = await startMcpServer(deps, new EventChannel(), config)
  onTestFinished(() => closed(renewed.server))
  expect(renewed.url).not.toBe(url) // the port was taken
  expect(renewed.token).toMatch(/^[0-9a-f]{64}$/)
  expect(JSON.parse(await readFile(config, 'utf8'))).toMatchObject({ mine: 1, token: renewed.token })
})

test.each<{ what: string; request: RequestInit & { headers?: Record<string, string> }; status: number }>([
  { what: 'a web page', request: { headers: { origin: 'https://evil.test' } }, status: 403 },
  {
    what: 'a page that looks like this machine',
    request: { headers: { origin: 'http://localhost.evil' } },
    status: 403,
  },
  { what: 'no token', request: { headers: { authorization: '' } }, status: 401 },
  { what: 'another spelling of the token', request: { headers: { authorization: 'bearer' } }, status: 401 },
  { what: 'another method', request: { method: 'PUT' }, status: 405 },
  { what: 'broken text', request: { method: 'POST', body: '{' }, status: 400 },
  {
    what: 'more than 8 MB',
    request: { method: 'POST', body: `"${'x'.repeat(8 * 1024 * 1024)}"` },
    status: 400,
  },
])('$what gets $status, and the endpoint stays up', async ({ request, status }) => {
  const { url, headers, post } = await endpoint()
  // The headers of a case are laid over valid ones, so each case spoils one thing. The foreign
  // origins are refused although their token is right, which shows that the origin is checked
  // first. The largest body is 8 MB of letters plus two quotes, two characters over the limit.
  const response = await fetch(url, { ...request, headers: { ...headers, ...request.headers } })
  expect(response.status).toBe(status)
  // A second request on the same server shows that a refusal, even with a body left half read,
  // does not stop it from answering.
  expect((await post(message('ping'))).answer).toEqual({ jsonrpc: '2.0', id: 7, result: {} })
})

test('health needs no token', async () => {
  const { url } = await endpoint()
  // The leading slash replaces the /mcp path and keeps host and port. No authorization header goes
  // along.
  const response = await fetch(new URL('/health', url))
  expect(await response.json()).toEqual({ ok: true, ready: true, version: '2.0.0' })
})

test('messages come alone or in batches; those that want no answer get none', async () => {
  const { post } = await endpoint()
  const note = { jsonrpc: '2.0', method: 'notifications/initialized' }
  expect(await post(note)).toEqual({ status: 202, answer: '' })
  // A batch is answered with a list even when nothing in it wants an answer; a lone notification
  // gets 202 and no body.
  expect((await post([note, note])).answer).toEqual([])
  expect((await post([note, message('ping')])).answer).toHaveLength(1)
  // Whatever parses as JSON counts as delivered, so the status is 200 and any complaint stands in
  // the body.
  for (const nonsense of [null, [null], 5]) expect((await post(nonsense)).status).toBe(200)
  expect((await post(message('dance'))).answer).toMatchObject({
    error: { code: -32601, message: 'Unknown method "dance".' },
  })
  expect((await post(callOf({}))).answer).toMatchObject({ error: { code: -32602 } })
  expect((await post(callOf({ name: 'look', arguments: [] }))).answer).toMatchObject({
    error: { code: -32602 },
  })
})

// Plain data shows up twice, as indented text and as structuredContent. A picture becomes an image
// block only, with image/png assumed when no type is given. A failure carries its summary and
// isError.
test.each<{ answer: AgentAnswer; result: object }>([
  {
    answer: { ok: true, summary: 'Two.', data: { count: 2 } },
    result: {
      content: [
        { type: 'text', text: 'Two.' },
        { type: 'text', text: '{\n  "count": 2\n}' },
      ],
      structuredContent: { count: 2 },
    },
  },
  {
    answer: { ok: true, summary: 'See.', data: { dataUrl: 'data:image/png;base64,AAAA' } },
    result: {
      content: [
        { type: 'text', text: 'See.' },
        { type: 'image', data: 'AAAA', mimeType: 'image/png' },
      ],
    },
  },
  {
    answer: { ok: false, summary: 'No clip.', error: 'No clip.' },
    result: { content: [{ type: 'text', text: 'No clip.' }], isError: true },
  },
])('an assistant reads "$answer.summary"', async ({ answer, result }) => {
  const { post, called } = await endpoint(answer)
  const request = callOf({ name: 'look', arguments: { at: 1 } })
  expect((await post(request)).answer).toEqual({ jsonrpc: '2.0', id: 7, result })
  // The exact list proves that the tool was called once and that its arguments arrived unchanged.
  expect(called).toEqual([['look', { at: 1 }]])
})

test('without an open editor a tool says so, and is not called', async () => {
  // Passing undefined selects the default answer, which is a success, so isError can only come
  // from the readiness check.
  const { post, called } = await endpoint(undefined, false)
  expect((await post(callOf({ name: 'look' }))).answer).toMatchObject({ result: { isError: true } })
  expect(called).toEqual([])
})

test('the channel passes on what is fit to be passed on', async () => {
  const { url, headers, channel } = await endpoint()
  const listening = new AbortController()
  const response = await fetch(new URL('/channel', url), { headers, signal: listening.signal })
  const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader()
  const next = async () => (await reader?.read())?.value
  // The stream is registered in the same step that writes this greeting, so once it has been read,
  // pushed messages will arrive.
  expect(await next()).toBe(': connected\n\n')

  const meta = { mood: 'warm', 'clip-id': 'dropped', size: 5 as never }
  // The blank text is counted but not sent; had it gone out, the next read would find it before
  // the rain message.
  expect(channel.pushChannelMessage({ text: ' ', meta })).toEqual({ listeners: 1 })
  channel.pushChannelMessage({ text: 'Make it rain', meta, clipId: 'c1' })
  expect(await next()).toBe('data: {"content":"Make it rain","meta":{"mood":"warm","clip_id":"c1"}}\n\n')
  channel.announceToolsChanged()
  expect(await next()).toBe('data: {"event":"tools_changed"}\n\n')

  listening.abort()
  // The server learns of the abort only when the connection's close event arrives, so the count is
  // polled.
  await expect.poll(() => channel.channelListenerCount).toBe(0)
})

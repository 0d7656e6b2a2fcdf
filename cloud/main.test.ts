/*
 * Builds the cloud program and runs it as a child process, with the test in the launcher's place.
 * The launch helper opens the port, forwards its connections and offers a way to ask questions
 * over the process channel. Both starts share one data folder, so the second must find what the
 * first stored. The rest checks which events end the process and which don't.
 */
import { spawn } from 'node:child_process'
import { on, once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'vite'
import { beforeAll, expect, onTestFinished, test } from 'vitest'

const outDir = join(import.meta.dirname, '../dist/cloud-test')

beforeAll(async () => {
  await build({
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    build: { ssr: join(import.meta.dirname, 'main.ts'), outDir, target: 'node20' },
  })
})

/**
 * Tries to take the port itself: once rejects when the server emits an error, so a port in use
 * gives false.
 */
async function isFree(port: number): Promise<boolean> {
  const server = createServer().listen(port, '127.0.0.1')
  const isListening = await once(server, 'listening').then(
    () => true,
    () => false,
  )
  server.close()
  return isListening
}

/** Starts the program as the launcher does, which listens for it and hands the connections over. */
async function launch(folder: string) {
  // Paused connections keep their first bytes unread here, so the program receives the whole
  // request along with the socket.
  const listener = createServer({ pauseOnConnect: true }).listen(0, '127.0.0.1')
  await once(listener, 'listening')
  const port = String((listener.address() as AddressInfo).port)
  const program = spawn(process.execPath, [join(outDir, 'main.js')], {
    stdio: ['pipe', 'pipe', 'ignore', 'ipc'],
    env: { ...process.env, TOVU_CLOUD_DATA: join(folder, 'data'), TOVU_CLOUD_PORT: port },
  })
  // SIGKILL, because the program merely notes SIGTERM while its channel is open.
  onTestFinished(() => {
    program.kill('SIGKILL')
    listener.close()
  })
  if (!program.stdout) throw new Error('no output')
  const [line] = await once(createInterface(program.stdout), 'line')
  const baseUrl = `http://localhost:${port}/api/v1`
  expect(line).toBe(`cloud ready ${baseUrl}`)
  listener.on('connection', connection => program.send({ id: 'c', question: 'serve' }, connection))
  const ask = async (question: string, handle?: Server) => {
    // Listening starts before the question is sent, so the answer can't slip past. The question
    // serves as its own id, so the same one must not be asked twice at once; answers about
    // forwarded connections carry “c” and are skipped.
    const messages = on(program, 'message')
    program.send({ id: question, question }, handle)
    for await (const [{ id, answer }] of messages) if (id === question) return answer
  }
  return { program, baseUrl, ask, listener }
}

test('the launcher gets the owner’s session at every start; the process ends with its launcher', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-main-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const first = await launch(folder)
  const { organizations } = await first.ask('signInOwner')
  // The end of its input makes the program close. Exit code 0 shows that this took less than its
  // limit of 4 seconds, after which it would exit with 1.
  first.program.stdin?.end()
  expect((await once(first.program, 'exit'))[0]).toBe(0)

  const second = await launch(folder)
  expect(await second.ask('owner')).toMatchObject({ hasPassword: false })
  const { accessToken } = await second.ask('signInOwner')
  const workspaces = await fetch(`${second.baseUrl}/organizations`, {
    headers: { authorization: `Bearer ${accessToken}` },
  })
  expect(await workspaces.json()).toEqual(organizations)

  // A signal to all processes of a terminal or a session leaves it to its launcher when to end.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) second.program.kill(signal)
  expect(await second.ask('owner')).toMatchObject({ hasPassword: false })

  // The browser outlives a crash of the launcher by a moment, in which nobody else must hear its requests.
  const { port } = second.listener.address() as AddressInfo
  await second.ask('serve', second.listener)
  // The program keeps the port open through the handle it was just given, so from here on the port
  // is taken for as long as that process holds it.
  second.listener.close()
  const ended = once(second.program, 'exit')
  const crashedAtMs = Date.now()
  // The signals above were already noted, so losing the channel is enough to begin the end; the
  // SIGTERM that follows finds it begun or begins it.
  second.program.disconnect()
  second.program.kill('SIGTERM')
  while (!(await isFree(port))) await sleep(100)
  // The program waits 2000 ms after closing before it exits, so 1500 leaves some slack.
  expect(Date.now() - crashedAtMs).toBeGreaterThan(1500)
  expect((await ended)[0]).toBe(0)
})

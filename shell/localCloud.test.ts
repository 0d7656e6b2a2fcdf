/*
 * Runs small programs as the local cloud, in real processes, and checks the restart, the forced
 * end and the failed start. Each program keeps to as much of the agreement as its test needs: the
 * `cloud ready` line, ending with its input, and answering the connections handed to it. Process
 * ids tell one run from the next.
 */
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startLocalCloud } from './localCloud'
import { temporaryFolder } from './testing/temporary'

/** Answers with its process id, on the connections that it is given. */
const program = `
  const { createServer } = require('node:http')
  const server = createServer((_, answer) => answer.end(String(process.pid)))
  process.on('message', ({ id }, handle) => {
    if (handle.listen) handle.on('connection', connection => server.emit('connection', connection))
    else server.emit('connection', handle)
    process.send({ id, answer: null })
  })
  process.stdin.on('end', () => process.exit()).resume()
  console.log('cloud ready http://localhost/')
`

test('while a cloud that died is started again, its port can’t be taken, and requests wait', async () => {
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'cloud.cjs'), program)
  // With port 0 the system picks a free one, so the test doesn't depend on the usual port.
  vi.stubEnv('TOVU_CLOUD_PORT', '0')
  onTestFinished(() => void vi.unstubAllEnvs())
  const cloud = await startLocalCloud(join(folder, 'cloud.cjs'), folder)
  const processId = async () => Number(await (await fetch(cloud.apiBase)).text())
  const first = await processId()
  process.kill(first, 'SIGKILL')
  // `process.kill` only sends the signal, so the end has to be awaited.
  await expect.poll(() => isRunning(first)).toBe(false)

  const port = Number(new URL(cloud.apiBase).port)
  // `localhost` may mean either address, so both must be taken.
  for (const host of ['127.0.0.1', '::1']) {
    const [error] = await once(createServer().listen(port, host), 'error')
    expect(error.code).toBe('EADDRINUSE')
  }
  // The first run was shorter than 30 s, so the restart waits 2 * 500 = 1000 ms. A request made
  // meanwhile is held until the new process can take it.
  expect(await processId()).not.toBe(first)
  await cloud.stop()
  await expect(processId()).rejects.toThrow('fetch failed')
})

function isRunning(processId: number): boolean {
  try {
    // Signal 0 ends nothing; it throws when there is no such process.
    return process.kill(processId, 0)
  } catch {
    return false
  }
}

test('a cloud that hangs is ended', async () => {
  const folder = await temporaryFolder()
  // The timer keeps it alive after its input closes, so `stop` has to kill it, which it does after
  // 5 seconds. `ready` gives the process id here, as that stands where the address would.
  const hanging = `console.log('cloud ready ' + process.pid); setInterval(() => {}, 99)`
  await writeFile(join(folder, 'cloud.cjs'), hanging)
  const cloud = await startLocalCloud(join(folder, 'cloud.cjs'), folder)
  const processId = Number(await cloud.ready)
  await cloud.stop()
  expect(isRunning(processId)).toBe(false)
})

test('a cloud that ends before it answers has failed to start', async () => {
  const folder = await temporaryFolder()
  const broken = 'setTimeout(() => process.exit(3), 50)'
  await writeFile(join(folder, 'cloud.cjs'), broken)
  const cloud = await startLocalCloud(join(folder, 'cloud.cjs'), folder)
  await expect(cloud.ready).rejects.toThrow('did not start (exit code 3)')
  // `stop` has to return although no process is left to end.
  await cloud.stop()
})

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startLocalCloud } from './localCloud'
import { temporaryFolder } from './testing/temporary'

/** Answers with its process id, at the port it is given. */
const program = `
  const { createServer } = require('node:http')
  const server = createServer((_, answer) => answer.end(String(process.pid)))
  server.listen(Number(process.env.TOVU_CLOUD_PORT), () =>
    console.log('cloud ready http://localhost:' + server.address().port + '/api/v1'))
  process.stdin.on('end', () => process.exit()).resume()
`

test('a cloud that dies is back at its address, until it is stopped', async () => {
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'cloud.cjs'), program)
  vi.stubEnv('TOVU_CLOUD_PORT', '0')
  onTestFinished(() => void vi.unstubAllEnvs())
  const cloud = await startLocalCloud(join(folder, 'cloud.cjs'), folder)
  const processId = () =>
    fetch(cloud.apiBase).then(
      async answer => Number(await answer.text()),
      () => null,
    )
  const first = Number(await processId())
  process.kill(first, 'SIGKILL')
  await expect.poll(processId, { timeout: 10_000 }).not.toBeOneOf([first, null])
  await cloud.stop()
  expect(await processId()).toBeNull()
})

test('a cloud that hangs is ended', async () => {
  const folder = await temporaryFolder()
  const hanging = `console.log('cloud ready http://localhost:' + process.pid + '/api/v1'); setInterval(() => {}, 99)`
  await writeFile(join(folder, 'cloud.cjs'), hanging)
  const cloud = await startLocalCloud(join(folder, 'cloud.cjs'), folder)
  await cloud.ready
  await cloud.stop()
  expect(() => process.kill(Number(new URL(cloud.apiBase).port), 0)).toThrow('ESRCH')
}, 15_000)

test('a cloud that ends before it answers has failed to start', async () => {
  const folder = await temporaryFolder()
  const broken = `console.log('cloud at http://localhost:1/api/v1'); setTimeout(() => process.exit(3), 50)`
  await writeFile(join(folder, 'cloud.cjs'), broken)
  const cloud = await startLocalCloud(join(folder, 'cloud.cjs'), folder)
  await expect(cloud.ready).rejects.toThrow('did not start (exit code 3)')
  await cloud.stop()
})

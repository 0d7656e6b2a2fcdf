import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { becomeOnlyInstance } from './singleInstance'

let folder: string
beforeEach(async () => (folder = await mkdtemp(join(tmpdir(), 'instance-'))))
afterEach(() => rm(folder, { recursive: true }))

test('a second launch hands over how it was started, until the first is released', async () => {
  const heard = vi.fn()
  const launch = { argv: ['editor', 'ä project.tovu'], cwd: '/home/someone' }
  const first = await becomeOnlyInstance(folder, heard)
  expect(await becomeOnlyInstance(folder, vi.fn(), launch)).toBeNull()
  expect(heard).toHaveBeenCalledExactlyOnceWith(launch)
  await first?.release()
  const next = await becomeOnlyInstance(folder, vi.fn())
  expect(next).not.toBeNull()
  await next?.release()
})

test('of launches at the same moment one wins, also after a crash', async () => {
  await writeFile(join(folder, 'instance.sock'), '') // nobody listens there
  const launches = await Promise.all(Array.from({ length: 5 }, () => becomeOnlyInstance(folder, vi.fn())))
  const winners = launches.filter(launch => launch !== null)
  expect(winners).toHaveLength(1)
  await winners[0]?.release()
})

test('an instance that hangs still counts as running', async () => {
  const hung = createServer({ pauseOnConnect: true }, socket => sockets.push(socket))
  const sockets: Socket[] = []
  hung.listen(join(folder, 'instance.sock'))
  expect(await becomeOnlyInstance(folder, vi.fn())).toBeNull()
  for (const socket of sockets) socket.destroy()
  await new Promise(closed => hung.close(closed))
}, 10_000)

/*
 * Tests `UpdateFeed` against a small HTTP server that offers one release and its installer.
 * `feedWith` starts the server and records the types of events, and the tests then check which
 * versions are taken, what is left on disk and which addresses are refused.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from './testing/temporary'
import type { UpdateEvent } from './updates'
import { UpdateFeed } from './updatesFeed'

const installer = '#!/bin/sh\n'
const sha512 = createHash('sha512').update(installer).digest('base64')

async function feedWith(release: object) {
  // Whatever path is asked for other than the feed's yields the installer.
  const server = createServer((request, answer) =>
    answer.end(request.url === '/feed.json' ? JSON.stringify(release) : installer),
  )
  // Port 0 has the system pick a free one, so the address can be built only after this.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const events: UpdateEvent['type'][] = []
  const quit = vi.fn(async () => {})
  const folder = join(await temporaryFolder(), 'updates')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed.json`
  const feed = new UpdateFeed(address, { version: '1.2.0', folder, quit })
  feed.on(({ type }) => void events.push(type))
  return { feed, events, quit, folder }
}

// 1.10.0 counts as newer than 1.2.0, so the parts are compared as numbers; as text it would come
// first.
test.each([
  { version: '1.10.0', events: ['checking', 'available', 'progress', 'downloaded'] },
  { version: '1.2.0', events: ['checking', 'none'] },
  { version: '1.1.9', events: ['checking', 'none'] },
])('a feed with $version leads to $events', async ({ version, events: expected }) => {
  const { feed, events, folder } = await feedWith({ version, url: 'files/Setup 2.exe?for=all', sha512 })
  // Two checks at once must lead to one run of events, not two.
  await Promise.all([feed.check(), feed.check()])
  expect(events).toEqual(expected)
  if (expected.includes('downloaded'))
    expect(await readFile(join(folder, 'installer.exe'), 'utf8')).toBe(installer)
})

test('what is not the announced file is never kept, and nothing is installed', async () => {
  // The hash does not fit the bytes served, so the check has to fail and leave no file.
  const { feed, quit, folder } = await feedWith({ version: '2.0.0', url: 'installer', sha512: 'other' })
  await expect(feed.check()).rejects.toThrow('sha512')
  await expect(readFile(join(folder, 'installer'))).rejects.toThrow('ENOENT')
  await expect(feed.quitAndInstall()).rejects.toThrow('No update')
  expect(quit).not.toHaveBeenCalled()
})

test('installers come by https only', async () => {
  expect(
    () => new UpdateFeed('http://feed.example/x.json', { version: '1', folder: '', quit: vi.fn() }),
  ).toThrow('https')
  const { feed } = await feedWith({ version: '2.0.0', url: 'http://elsewhere.example/installer', sha512 })
  await expect(feed.check()).rejects.toThrow('https')
})

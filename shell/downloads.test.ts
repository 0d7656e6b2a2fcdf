/*
 * Runs downloads against a small local HTTP server and real temporary folders, with the save
 * dialog replaced by a function that returns a fixed path. Every test starts with an older file at
 * the target, which shows whether a download replaced it or left it alone. The last two tests
 * cover file names and which paths may be revealed.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { DownloadEvent } from '../bridge/files'
import { downloadToDevice } from './downloads'
import { revealablePath } from './fileCalls'
import { plainFileName } from './saveDialog'
import { temporaryFolder } from './testing/temporary'

let server: Server
let address: string
beforeAll(async () => {
  // `/broken` promises 100 bytes, sends 4 and cuts the connection, so the failure comes after
  // writing could begin. `/film` answers only with the right header, which proves that headers are
  // passed on.
  server = createServer((request, response) => {
    if (request.url === '/broken') {
      response.writeHead(200, { 'content-length': 100 }).write('half')
      setTimeout(() => response.destroy(), 20)
    } else if (request.url === '/film' && request.headers.authorization === 'Bearer t') response.end('film')
    else response.writeHead(404).end('nothing')
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.close())

let folder: string
let target: string
let events: DownloadEvent[]
beforeEach(async () => {
  folder = await temporaryFolder()
  target = join(folder, 'film.mp4')
  events = []
  await writeFile(target, 'the file before')
})
/**
 * Only addresses that end in `known` lead to a file, and that file is also the default target.
 */
const granted = {
  pathForUrl: (url: string) => (url.endsWith('known') ? target : null),
  isGranted: () => false,
}
const download = (url: string, path: string | null = target) =>
  downloadToDevice(
    { url, suggestedName: 'film.mp4', headers: { authorization: 'Bearer t' } },
    granted,
    async () => path,
    event => events.push(event),
  )

test('a download replaces the chosen file once it is complete', async () => {
  expect(await download(`${address}/film`)).toEqual({ outcome: 'saved', path: target, sizeBytes: 4 })
  // Four bytes normally arrive well within the reporting interval, so the one `downloading` event
  // is the report made at the start.
  expect(events.map(event => event.phase)).toEqual(['choosing', 'downloading', 'done'])
  expect(await readFile(target, 'utf8')).toBe('film')
})

test.each([
  ['/missing', 'The server answered 404.'],
  ['/broken', expect.stringMatching(/terminated|aborted|closed/)],
])('after a failed download (%s) the file that was there is still there', async (path, error) => {
  expect(await download(address + path)).toEqual({ outcome: 'failed', error })
  expect(events.at(-1)).toEqual({ phase: 'failed', error })
  // Nothing but the old file remains: the partial file has been removed.
  expect(await readdir(folder)).toEqual(['film.mp4'])
  expect(await readFile(target, 'utf8')).toBe('the file before')
})

test('a granted file is copied, even onto itself; an unknown one is refused without a dialog', async () => {
  // Source and target are the same file here. It survives because the copy is first made under
  // another name; 15 is the length of `the file before`.
  expect(await download('tovu-local://known')).toMatchObject({ outcome: 'saved', sizeBytes: 15 })
  expect(await download('tovu-local://known', join(folder, 'copy.mp4'))).toMatchObject({ sizeBytes: 15 })
  events = []
  expect(await download('tovu-local://other')).toMatchObject({ outcome: 'failed' })
  // Without a `choosing` event, the dialog was never reached.
  expect(events.map(event => event.phase)).toEqual(['failed'])
  expect(await download(`${address}/film`, null)).toEqual({ outcome: 'cancelled' })
})

test('suggested names hold no folders', () => {
  expect(['a/b:c.mp4', '...', ' ../x '].map(plainFileName)).toEqual(['a-b-c.mp4', 'download', '..-x'])
  // The character takes three bytes in UTF-8, so what is left is 66 × 3 + 5 = 203 bytes. The name
  // is cut before its extension, and never inside a character.
  expect(plainFileName(`${'海'.repeat(96)}.tmvx`)).toBe(`${'海'.repeat(66)}.tmvx`)
})

test('only granted files and those below the home folder are shown', () => {
  const reveal = (target: { path?: string; url?: string }) => revealablePath(target, granted, '/home/ann')
  expect(reveal({ path: '/home/ann/a.mp4' })).toBe('/home/ann/a.mp4')
  expect(reveal({ url: 'tovu-local://known' })).toBe(target)
  // The home folder itself, a neighbour whose name merely begins alike, a way out through `..`,
  // and an empty path.
  for (const path of ['/home/ann', '/home/annabel/x', '/home/ann/../bob/x', ''])
    expect(reveal({ path })).toBeNull()
})

/*
 * Runs the media cache against the browser's real file storage, with a spy in place of the
 * network. The tests follow a file from its first download through reuse, eviction and damage, and
 * also cover what must not be kept. Each address that is handed out counts as a use until it is
 * released, so most tests release theirs before they expect a file to go. Index and stored files
 * are emptied before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { installEditorShell } from './editorShell'
import {
  cachedMediaUrl,
  clearMediaCache,
  evictMediaCache,
  mediaCacheUsage,
  releaseMediaUrl,
} from './mediaCache'
import { writeMediaCachePolicy } from './mediaCachePolicy'
import { changeCacheIndex, holdFile, openCacheStore, readCacheIndex } from './mediaCacheStore'

const apiBase = 'https://api.example.org/api/v1'
/**
 * 251 doesn't divide the block sizes in use: position 4096 holds 80, not 0, so a block put in the
 * wrong place would show.
 */
const media = Uint8Array.from({ length: 10_000 }, (_, i) => i % 251)
/**
 * Makes a new response for each call, because a body can be read only once.
 */
const fetcher = vi.fn(async () => new Response(media, { headers: { 'content-type': 'video/mp4' } }))

const load = async (name: string) => (await cachedMediaUrl(`${apiBase}/${name}`, fetcher)) ?? ''
const bytesOf = async (url: string) => new Uint8Array(await (await fetch(url)).arrayBuffer())

async function storedFiles() {
  const store = await openCacheStore()
  const files: FileSystemHandle[] = []
  for await (const file of store?.values() ?? []) files.push(file)
  return files
}

beforeEach(async () => {
  installEditorShell({ platform: 'desktop', capabilities: {}, connection: { apiBase } })
  writeMediaCachePolicy({ mode: 'unlimited', capBytes: 0 })
  await clearMediaCache()
  fetcher.mockClear()
})

test('media is fetched once and then comes from the disk, where its head is not readable', async () => {
  // Two loads at the same time and one after them share a single download, though their queries
  // differ. Each still gets an address of its own.
  const urls = [...(await Promise.all([load('a.mp4?sig=1'), load('a.mp4?sig=2')])), await load('a.mp4')]
  expect(fetcher).toHaveBeenCalledOnce()
  expect(new Set(urls).size).toBe(3)
  releaseMediaUrl(urls[0] ?? '') // leaves the others' addresses alone
  for (const url of urls.slice(1)) expect(await bytesOf(url)).toEqual(media)
  expect((await (await fetch(urls[2] ?? '')).blob()).type).toBe('video/mp4')

  const [file] = await storedFiles()
  const stored = new Uint8Array(await (await (file as FileSystemFileHandle).getFile()).arrayBuffer())
  expect(stored.slice(4096)).toEqual(media.slice(4096))
  // Some bytes may stay the same by chance: with random changes about 4096 / 256 = 16 would, well
  // below the limit of 100.
  const unchanged = stored.slice(0, 4096).filter((byte, i) => byte === media[i])
  expect(unchanged.length).toBeLessThan(100)
  urls.forEach(releaseMediaUrl)
})

test('what plays is never removed, here or in another window', async () => {
  const playing = await load('playing.mp4')
  releaseMediaUrl(await load('idle.mp4'))
  const elsewhere = await load('elsewhere.mp4')
  // Holds the stored file as another window would. Once this window's own address is released,
  // nothing but the hold protects it.
  const release = await holdFile(readCacheIndex()['/api/v1/elsewhere.mp4']?.n ?? '')
  releaseMediaUrl(elsewhere)

  // A limit of 0 asks for everything to go. Only the idle file does; the two in use remain, at
  // 10,000 bytes each.
  await evictMediaCache(0)
  expect(await mediaCacheUsage()).toEqual({ bytes: 20_000, files: 2 })
  expect(await bytesOf(playing)).toEqual(media)

  await clearMediaCache()
  expect(await bytesOf(playing)).toEqual(media)
  release()
  releaseMediaUrl(playing)
  // Both uses have ended by now, so the clearing asked for earlier is finished, a little later.
  await vi.waitFor(async () => expect(await storedFiles()).toEqual([]))
  expect(await mediaCacheUsage()).toEqual({ bytes: 0, files: 0 })
})

test('the file used longest ago goes first', async () => {
  // "a" is loaded again at the end, which leaves "b" as the one used longest ago. Three files make
  // 30,000 bytes, so a limit of 20,000 costs exactly one.
  for (const name of ['a', 'b', 'c', 'a']) {
    releaseMediaUrl(await load(name))
    // Keeps the uses apart in time, so that their order is clear.
    await new Promise(resolve => setTimeout(resolve, 2))
  }
  await evictMediaCache(20_000)
  expect(Object.keys(readCacheIndex()).sort()).toEqual(['/api/v1/a', '/api/v1/c'])
})

test.each([
  {
    name: 'has vanished',
    spoil: async (file: string) => (await openCacheStore())?.removeEntry(file),
  },
  {
    name: 'was veiled with another key',
    // Changes the key in the index but not the file, so the two no longer fit together.
    spoil: async () => changeCacheIndex(index => Object.values(index).forEach(entry => (entry.k += 1))),
  },
])('a file that $name is fetched again', async ({ spoil }) => {
  releaseMediaUrl(await load('spoilt.mp4'))
  await spoil(readCacheIndex()['/api/v1/spoilt.mp4']?.n ?? '')
  const url = await load('spoilt.mp4')
  // Once for the first load and once because the stored file was of no use.
  expect(fetcher).toHaveBeenCalledTimes(2)
  expect(await bytesOf(url)).toEqual(media)
  releaseMediaUrl(url)
})

test.each([
  { name: 'with the policy "off"', policy: 'off', length: 0 },
  { name: 'when it is too large', policy: 'unlimited', length: 3 * 1024 ** 3 },
] as const)('nothing is kept $name', async ({ policy, length }) => {
  writeMediaCachePolicy({ mode: policy, capBytes: 0 })
  // Only the header claims 3 GiB; the body is still 10,000 bytes, and they must arrive although
  // nothing is stored.
  const headers = { 'content-length': String(length) }
  const url = await cachedMediaUrl(`${apiBase}/x`, async () => new Response(media, { headers }))
  expect(await bytesOf(url ?? '')).toEqual(media)
  expect((await mediaCacheUsage()).files).toBe(0)
})

test('a download that breaks off is tried once more and leaves nothing behind', async () => {
  // Delivers 100 bytes and then fails, so the break comes in the middle of the body and not at the
  // request.
  const broken = new ReadableStream({
    start: stream => stream.enqueue(media.slice(0, 100)),
    pull: stream => stream.error(new TypeError('connection lost')),
  })
  // One broken answer and one whole: a third request would get an error response.
  const answers = [new Response(broken), new Response(media)]
  const url = await cachedMediaUrl(`${apiBase}/x`, async () => answers.shift() ?? Response.error())
  expect(await bytesOf(url ?? '')).toEqual(media)
  expect((await mediaCacheUsage()).files).toBe(0)
})

test('a refusal gives nothing', async () => {
  expect(await cachedMediaUrl(`${apiBase}/x`, async () => new Response('', { status: 404 }))).toBeNull()
  // An address that is already a blob gives null too.
  expect(await cachedMediaUrl('blob:x', fetcher)).toBeNull()
})

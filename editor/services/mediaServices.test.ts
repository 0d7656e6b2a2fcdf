import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  backgroundGate,
  beginBackgroundWork,
  setBackgroundWorkPaused,
  useBackgroundWork,
} from './backgroundWork'
import { useEditorMedia } from './editorMedia'
import { installEditorShell, type EditorShell } from './editorShell'
import { playableUrl } from './mediaAddress'
import { formatStorageBytes, mediaCacheBudget, readMediaCachePolicy } from './mediaCachePolicy'
import { useSecureMedia } from './secureMedia'
import { resetStoragePrompt, useStoragePrompt } from './storagePrompt'

const gib = 1024 ** 3
const apiBase = 'https://api.example.org/api/v1'
const getAuthHeaders = () => ({ Authorization: 'Bearer secret' })

/**
 * `parts` is spread last and replaces whole properties: a test that passes `capabilities` or
 * `connection` must give all that it needs of them.
 */
function install(parts: Partial<EditorShell> = {}) {
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: { apiBase, getAuthHeaders },
    ...parts,
  })
}

beforeEach(() => install())
afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

/**
 * Takes a function rather than a `Response`, because a response body can be read only once and
 * because a test can then change its answer between requests.
 */
function stubFetch(answer: () => Response) {
  const fetched = vi.fn(async (_url: string, _init?: RequestInit) => answer())
  vi.stubGlobal('fetch', fetched)
  return fetched
}

describe('the media resolver', () => {
  const { streamToBlob, releaseEditorMedia } = useEditorMedia()
  afterEach(releaseEditorMedia)

  test('leaves media of this device alone', async () => {
    const fetched = stubFetch(() => new Response('x'))
    for (const url of ['tovu-local://id', 'blob:x', 'data:,x']) expect(await streamToBlob(url)).toBe(url)
    expect(await streamToBlob('')).toBeNull()
    expect(fetched).not.toHaveBeenCalled()
    expect(playableUrl('tovu-local://id')).toMatch(/^http:\/\/media\.localhost\/id\?/)
  })

  test('fetches once, tries again after a failure, and asks for HEIC as JPEG', async () => {
    let status = 500
    const fetched = stubFetch(() => new Response('x', { status }))
    const photo = { orgId: 'o', fileId: 'f', mimeType: 'image/heic' }
    expect(await streamToBlob('/photo', photo)).toBeNull()
    status = 200
    const url = await streamToBlob('/photo', photo)
    expect(url).toMatch(/^blob:/)
    expect(await streamToBlob('/photo', photo)).toBe(url)
    // Three calls make two requests: the failed one isn't remembered, and the third call gets the
    // URL of the second. Both ask for the JPEG although the address given was '/photo'.
    expect(fetched.mock.calls.map(([address]) => address)).toEqual(
      Array(2).fill(`${apiBase}/organizations/o/files/f/jpeg`),
    )
  })

  test('shows the session only to the API', async () => {
    const fetched = stubFetch(() => new Response('x'))
    await streamToBlob('/mine')
    await streamToBlob('https://elsewhere.example.org/song.mp3')
    await useSecureMedia().fetchObjectUrl('https://elsewhere.example.org/picture.png')
    // Only the first address is relative and so belongs to the API. For the others, absent options
    // and empty headers count alike.
    expect(fetched.mock.calls.map(([, init]) => init?.headers ?? {})).toEqual([getAuthHeaders(), {}, {}])
  })
})

test('a secure download goes through the shell’s dialog', async () => {
  const saveFile = vi.fn(async () => '/home/a/clip.mp4')
  install({ capabilities: { saveFile: true }, saveFile })
  stubFetch(() => new Response('film', { headers: { 'content-type': 'video/mp4' } }))
  const { downloadSecure } = useSecureMedia()
  expect(await downloadSecure({ fileUrl: 'files/1', fileName: 'clip.mp4' })).toBe(true)
  expect(saveFile).toHaveBeenCalledWith(
    expect.objectContaining({ suggestedName: 'clip.mp4', extension: 'mp4', mimeType: 'video/mp4' }),
  )
  stubFetch(() => new Response('', { status: 404 }))
  expect(await downloadSecure({ fileUrl: 'files/1' })).toBe(false)
})

// The budget is half of 100 GiB unless a cap is lower or the cache is off. A cap of 0 and JSON
// that can't be parsed both end at the default policy.
test.each([
  ['', 'unlimited', 50 * gib],
  ['{"mode":"capped","capBytes":0}', 'unlimited', 50 * gib],
  [`{"mode":"capped","capBytes":${10 * gib}}`, 'capped', 10 * gib],
  ['{"mode":"off"}', 'off', 0],
  ['{', 'unlimited', 50 * gib],
])('the stored policy %s is %s and allows %i bytes of 100 GiB', (stored, mode, budget) => {
  localStorage.setItem('tovu-media-cache-policy-v1', stored)
  const policy = readMediaCachePolicy()
  expect([policy.mode, mediaCacheBudget(policy, 100 * gib, 0.5)]).toEqual([mode, budget])
})

test('storage sizes read briefly', () => {
  // 512 bytes are half a KB and 1.5 MB lies between two whole numbers; both round up. From 10 GB
  // on the decimal is dropped, so 12.4 reads as 12.
  const sizes = [0, 512, 1.5 * 1024 ** 2, 2.5 * gib, 12.4 * gib]
  expect(sizes.map(formatStorageBytes)).toEqual(['0 MB', '1 KB', '2 MB', '2.5 GB', '12 GB'])
})

test('a low disk is mentioned once', async () => {
  // Usage is summed from the index alone, so one entry with a size is enough and no file has to
  // exist.
  const index = { '/a': { n: 'a', s: 2 * gib, t: '', u: 0, o: 1, k: 0 } }
  localStorage.setItem('tovu-media-cache-index-v1', JSON.stringify(index))
  install({ diskSpace: async () => ({ free: 9 * gib, total: 100 * gib }) })
  resetStoragePrompt()
  const { open, checkStorage, dismiss } = useStoragePrompt()
  expect(await checkStorage(0)).toMatchObject({ free: 9 * gib, cacheBytes: 2 * gib, cacheFiles: 1 })
  expect(open.value).toBe(true)
  dismiss()
  // The disk is as low as before; it is the dismissal that now keeps the answer null and the
  // prompt closed.
  expect(await checkStorage(700_000)).toBeNull()
  expect(open.value).toBe(false)
})

describe('background work', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  test('is counted in batches', () => {
    const { total, progress, busySince } = useBackgroundWork()
    const ends = [beginBackgroundWork(), beginBackgroundWork()]
    ends[0]?.()
    // Ending the same work twice must count once. Otherwise progress would already be 1 here, not
    // 0.5.
    ends[0]?.()
    expect([total.value, progress.value]).toEqual([2, 0.5])
    ends[1]?.()
    vi.advanceTimersByTime(1000)
    // Work that begins 1000 ms after the last one ended still joins the batch, so the total
    // becomes 3. That also restarts the wait: the batch is still there 1000 ms later and gone
    // after 1200 ms.
    beginBackgroundWork()()
    vi.advanceTimersByTime(1000)
    expect([total.value, progress.value]).toEqual([3, 1])
    vi.advanceTimersByTime(200)
    expect([total.value, busySince.value]).toEqual([0, null])
  })

  test('waits while paused and resumes in order', async () => {
    const ran: number[] = []
    setBackgroundWorkPaused(true)
    const jobs = [1, 2].map(async job => {
      await backgroundGate()
      ran.push(job)
    })
    // Gives the jobs a turn, so that an open gate would show up as an entry in `ran`.
    await Promise.resolve()
    expect(ran).toEqual([])
    setBackgroundWorkPaused(false)
    await Promise.all(jobs)
    // Once resumed, the gate must also let later callers through; if it stayed shut, the test
    // would never get past this line.
    await backgroundGate()
    expect(ran).toEqual([1, 2])
  })
})

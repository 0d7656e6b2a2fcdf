/*
 * Follows uploads while browsers come and go, with a faked clock. Each test opens a browser,
 * starts files with a handler that gives the answers it needs, moves the clock on and compares the
 * tiles with the list of failed uploads. Uploads belong to the page and outlive a test, so each
 * one is followed by a cleanup.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSharedState } from '../../services/sharedState'
import { useFailedUploads, useUploads, type UploadHandler } from './useUploads'

const orgId = useSharedState<string | null>('tovu-active-org-id', () => null)
beforeEach(() => {
  vi.useFakeTimers()
  orgId.value = 'studio'
})
afterEach(() => {
  // The workspace is set back first, because dismiss reaches only the failed uploads of the
  // current owner.
  orgId.value = 'studio'
  useFailedUploads().dismiss()
  vi.useRealTimers()
})

function openBrowser(folder: string | null = null) {
  // The scope stands for a component: stopping it runs onScopeDispose, which takes the browser off
  // the page's set.
  const scope = effectScope()
  const place = { folder: () => folder, select: vi.fn(), refresh: vi.fn() }
  const browser = scope.run(() => useUploads(place))
  if (!browser) throw new Error('no browser')
  return { ...browser, ...place, leave: () => scope.stop() }
}

const film = new File(['film'], 'film.mp4')
const refused: UploadHandler = () => Promise.resolve({ success: false, error: 'The workspace is full.' })
const failed = () => useFailedUploads().failed.value.map(({ fileName }) => fileName)

test('a refusal stands on its tile for three seconds, and from then on in a notice of its own', async () => {
  const browser = openBrowser()
  browser.start([film], refused)
  await vi.advanceTimersByTimeAsync(2999)
  expect(browser.uploads.value).toMatchObject([{ errorMessage: 'The workspace is full.' }])
  expect(failed()).toEqual([])
  // The 3000th millisecond sets isOver, which moves the upload from the tiles to the failed ones.
  await vi.advanceTimersByTimeAsync(1)
  expect(browser.uploads.value).toEqual([])
  expect(failed()).toEqual(['film.mp4'])

  // The owner includes the workspace, so the failure is hidden here, not removed.
  orgId.value = 'somebody else’s'
  expect(failed()).toEqual([])
  browser.leave()
})

test('an upload goes on without its screen, and is told to whoever looks then', async () => {
  const first = openBrowser('Trip')
  const answers = [
    { success: false as const, retryable: true },
    { success: true as const, fileId: 'new' },
  ]
  const handler = vi.fn<UploadHandler>(() => Promise.resolve(answers.shift() ?? { success: false }))
  first.start([film], handler)
  // With no browser left, the failure is told at once. It can be retried, so no timer would ever
  // end its tile.
  first.leave()
  await vi.advanceTimersByTimeAsync(0)
  expect(failed()).toEqual(['film.mp4'])

  const second = openBrowser()
  expect(second.uploads.value).toHaveLength(1)
  expect(failed()).toEqual([]) // its tile is there again
  second.leave()
  useFailedUploads().retry()
  // This browser opens before the second answer arrives, so it is there to be refreshed.
  const third = openBrowser()
  await vi.advanceTimersByTimeAsync(0)
  expect(handler.mock.calls.map(([, folder]) => folder)).toEqual(['Trip', 'Trip'])
  expect(third.refresh).toHaveBeenCalledOnce()
  // A retry from the notice has no starter, so no browser jumps to the new file.
  expect([first.select, third.select].map(select => select.mock.calls.length)).toEqual([0, 0])
  await vi.advanceTimersByTimeAsync(800)
  expect(third.uploads.value).toEqual([])
  third.leave()
})

test('a file that is gone from this device is not tried again', async () => {
  const gone = new File(['film'], 'film.mp4')
  // Reading the first byte is how a missing source is noticed. The rejection here overrules the
  // handler, which calls its failure retryable.
  gone.slice = () => Object.assign(new Blob(), { arrayBuffer: () => Promise.reject(new Error('gone')) })
  const browser = openBrowser()
  browser.start([gone], () => Promise.resolve({ success: false, error: 'Network error', retryable: true }))
  browser.leave()
  await vi.advanceTimersByTimeAsync(0)
  const { failed: told, canRetry } = useFailedUploads()
  expect([told.value, canRetry.value]).toMatchObject([
    [{ errorMessage: 'It was moved, changed or deleted on this device.' }],
    false,
  ])
})

test('an upload that the end of the application cut off is told by the next one', async () => {
  const browser = openBrowser()
  const endless: UploadHandler = () => new Promise(() => undefined)
  // One upload never ends and keeps its note, while the other succeeds and has its note removed.
  browser.start([film, new File(['x'], 'arrived.mp4')], file =>
    file.name === film.name
      ? endless(file, null, () => undefined)
      : Promise.resolve({ success: true, fileId: 'a' }),
  )
  await vi.advanceTimersByTimeAsync(0)
  // Fresh modules start with no uploads in memory, as after a reload; only what was stored is left
  // to tell of the film.
  vi.resetModules()
  const { useSharedState: stateOf } = await import('../../services/sharedState')
  // The new modules need the same workspace, or the stored upload would belong to another owner.
  stateOf('tovu-active-org-id', () => 'studio')
  const next = (await import('./useUploads')).useFailedUploads()
  await vi.waitFor(() => expect(next.failed.value.map(({ fileName }) => fileName)).toEqual(['film.mp4']))
  next.dismiss()
  expect(localStorage.length).toBe(0)
  browser.leave()
})

/*
 * Drives cloud exports from `beginExport` to the phase on show, with the api, the storage and the
 * clock faked. The mocks share `jobs`, `orders` and `storage`: an order puts an entry into `jobs`,
 * the polls read it back, and a test moves a render along by changing that entry. Time passes only
 * when a test advances it, which is how the pauses between polls are stepped through.
 */
import { effectScope, ref } from 'vue'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createPlaybackClock } from '../../model/playbackClock'
import { createCompositionStore } from '../../model/store'
import type { OverlayPatch } from '../../render/overlayPatch'
import { installEditorShell } from '../../services/editorShell'
import { FilesApi, type OrgFile } from '../../services/filesApi'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { RenderJob, RenderJobRequest } from '../../services/videoEditorRecords'
import { DEFAULT_EXPORT_SETTINGS } from '../export/exportSettings'
import { useVideoExport } from '../export/useVideoExport'

const pictures: OverlayPatch[] = []
vi.mock('../../render/prepare/cloudOverlayPatches', () => ({ cloudOverlayPatches: async () => pictures }))

const ok = <T>(data: T) => ({ data, status: 200, error: null })
const sixMegabytes = 6 * 1024 * 1024

let jobs: Record<string, RenderJob>
let orders: RenderJobRequest[]
let storage: { status: number; packs: string[] }

beforeEach(() => {
  vi.useFakeTimers()
  jobs = {}
  orders = []
  storage = { status: 200, packs: [] }
  // Emptied in place, because the mock above hands out this very array.
  pictures.length = 0
  vi.spyOn(VideoEditorApi, 'listRenderJobs').mockImplementation(async () => ok(Object.values(jobs)))
  vi.spyOn(VideoEditorApi, 'getRenderJob').mockImplementation(async (_org, id) => ok(jobs[id] ?? null))
  vi.spyOn(VideoEditorApi, 'createRenderJob').mockImplementation(async (_org, order) => {
    orders.push(order)
    // Id and progress count up with the orders: `job1` stands at 10 percent and `job2` at 20, so
    // the progress on show tells whose it is.
    const id = `job${orders.length}`
    jobs[id] = {
      id,
      status: 'rendering',
      progress: 10 * orders.length,
      createdAt: `2026-01-0${orders.length}`,
    }
    return ok({ id })
  })
  vi.spyOn(VideoEditorApi, 'cancelRenderJob').mockResolvedValue(ok(null))
  vi.spyOn(VideoEditorApi, 'createOverlaySlot').mockResolvedValue(
    ok({ url: 'http://storage.test/slot', key: 'pack', headers: { 'x-slot': '1' } }),
  )
  // The size of 5 comes back as `generatedSizeBytes` once a render is ready.
  const file = { id: 'film', displayName: 'film.mp4', mimeType: 'video/mp4', fileSize: 5 } as OrgFile
  vi.spyOn(FilesApi, 'get').mockResolvedValue(ok({ file }))
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    if (init?.method === 'PUT') storage.packs.push(String(init.body))
    // Only the upload slot answers with `storage.status`; the films themselves can still be
    // fetched.
    return new Response(url, { status: url.includes('slot') ? storage.status : 200 })
  })
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: 'http://cloud.test', orgId: 'org' },
    capabilities: {},
  })
  // Vitest runs a function returned from `beforeEach` as the clean-up after the test.
  return () => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
    installEditorShell(null)
  }
})

function openWindow() {
  const comp = createCompositionStore()
  comp.init([])
  comp.addTextClip('Hello', 0)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const playback = createPlaybackClock(ref(0))
  const exporting = scope.run(() => useVideoExport({ editor: () => ({ comp, playback }), notify: vi.fn() }))
  if (!exporting) throw new Error('no export')
  return {
    ...exporting,
    async render(settings = DEFAULT_EXPORT_SETTINGS) {
      exporting.beginExport(comp.exportPayload())
      // Not awaited, because the polls wait on fake timers that stand still until the next line.
      // Ten milliseconds are enough for the first poll and too few for the second.
      void exporting.generateExport(settings, 'cloud')
      await vi.advanceTimersByTimeAsync(10)
    },
  }
}

/**
 * The file id is needed as well: a job that is `done` without one goes on being polled.
 */
const finish = (id: string) =>
  Object.assign(jobs[id] ?? {}, { status: 'done', orgFileId: `${id}-film`, streamPath: `/${id}` })

test('a render that is no longer on show writes nothing into the one that is', async () => {
  const { render, cancelRender, state, list } = openWindow()
  await render()
  expect(state.shown).toMatchObject({ renderId: 'job1', phase: { progress: 10 } })
  cancelRender()
  expect(VideoEditorApi.cancelRenderJob).toHaveBeenCalledWith('org', 'job1')

  await render()
  // The mocked cancel leaves the job as it was, so the first render can still finish while the
  // second is on show. Six seconds leave room for two more polls, and none of them may bring
  // `job1` onto the screen.
  finish('job1')
  await vi.advanceTimersByTimeAsync(6000)
  expect(state.shown).toMatchObject({ renderId: 'job2', phase: { is: 'running', progress: 20 } })

  finish('job2')
  await vi.advanceTimersByTimeAsync(6000)
  expect(state.shown?.phase).toMatchObject({
    is: 'ready',
    video: { where: 'cloud', fileId: 'job2-film', generatedSizeBytes: 5 },
  })

  // The first one is still in the list, and can be looked at.
  list.selectedRow.value = list.renderRows.value.findIndex(({ id }) => id === 'job1')
  await list.restoreRender()
  expect(state.shown?.phase).toMatchObject({ video: { fileId: 'job1-film' } })
})

test('a lost connection is waited for, and the longest progress stays', async () => {
  const { render, state } = openWindow()
  await render()
  // Takes the place of one answer only; the poll after it reads `jobs` again.
  vi.mocked(VideoEditorApi.getRenderJob).mockResolvedValueOnce({ data: null, status: 0, error: 'offline' })
  Object.assign(jobs.job1 ?? {}, { progress: 5, stage: 'Mixing' })
  // The second poll comes after 2500 ms and is lost. The next one follows 4000 ms later, at about
  // 6500, which the further 4100 ms below just take in.
  await vi.advanceTimersByTimeAsync(2600)
  expect(state.shown?.phase.is).toBe('running')
  await vi.advanceTimersByTimeAsync(4100)
  // The cloud says 5 by now, but the 10 that was already shown stays; the stage is taken over all
  // the same.
  expect(state.shown?.phase).toMatchObject({ progress: 10, stage: 'Mixing' })
})

// The limit counts the picture data and not the JSON around it: 6,291,456 characters still travel
// inside the order, and one more sends them through the upload slot.
test.each([
  { size: sixMegabytes, travels: ['overlayImages', 'overlayCount'] },
  { size: sixMegabytes + 1, travels: ['overlayPackKey', 'overlayCount'] },
  { size: 0, travels: [] },
])('$size characters of pictures travel as $travels', async ({ size, travels }) => {
  const picture = { clipId: 'c', data: 'x'.repeat(size) } as OverlayPatch
  if (size > 0) pictures.push(picture)
  await openWindow().render()
  const sent = Object.keys(orders[0]?.payload ?? {}).filter(key => key.startsWith('overlay'))
  expect(sent.sort()).toEqual(travels.sort())
  expect(storage.packs).toEqual(travels.includes('overlayPackKey') ? [JSON.stringify([picture])] : [])
})

test('what can’t be made or sent is told and starts no render', async () => {
  const { render, state } = openWindow()
  await render({ ...DEFAULT_EXPORT_SETTINGS, container: 'webm' })
  const stopped = (why: string) => expect(state.shown?.phase).toEqual({ is: 'stopped', why })
  stopped('WEBM exports render on this device.')

  storage.status = 403
  // One character over the limit forces an upload, which the storage then refuses.
  pictures.push({ clipId: 'c', data: 'x'.repeat(sixMegabytes + 1) } as OverlayPatch)
  await render()
  stopped('Could not send the titles and shapes for this render — storage refused the upload (403)')
  // Covers both attempts, the refused format and the refused upload.
  expect(orders).toEqual([])
})

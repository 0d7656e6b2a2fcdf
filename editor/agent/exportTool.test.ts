// @vitest-environment node
import { expect, test, vi } from 'vitest'
import type { RenderPlan } from '../../bridge/renderPlan'
import { copyOf } from '../model/store/copies'
import type { EditorClip } from '../model/types'
import { compileRenderPlan } from '../render/plan/compileRenderPlan'
import type { EditorShell } from '../services/editorShell'
import { startApiServer } from '../services/testing/apiServer'
import { VideoEditorApi } from '../services/videoEditorApi'
import { exportSizeFor } from './renderForAgent'
import { agentEditor } from './testing/agentEditor'

// Resolves at once, so code that waits through this module costs the tests no real time.
vi.mock(import('../services/pause'), () => ({ pause: async () => {} }))
// The real compiler still runs. The machine is set after the caller's options and so overrides
// them, which keeps the plan the same on whatever computer the tests run.
vi.mock(import('../render/prepare/prepareRenderPlan'), () => ({
  prepareRenderPlan: async (composition, _orgId, options) =>
    compileRenderPlan(composition, {
      ...options,
      machine: { memoryMiB: 8000, vcpus: 4 },
      assumeAssets: true,
    }),
}))
// Replaces this one function and keeps the module's other exports as they are.
vi.mock(import('../render/prepare/cloudOverlayPatches'), async original => ({
  ...(await original()),
  cloudOverlayPatches: async () => [], // they are drawn, which takes a page
}))

// The resolution sets the shorter side, and without one the shorter side of the canvas stays. So
// 21:9 at 720p is 720 × 21 / 9 = 1680 wide, and 1:1 alone is 1080 square. A resolution alone means
// 16:9 and not the 4:3 of the canvas, hence 1280 and not 960.
test.each([
  [{}, 1440, 1080],
  [{ aspectKey: '9:16', resolution: '1080p' }, 1080, 1920],
  [{ aspectKey: '21:9', resolution: '720p' }, 1680, 720],
  [{ resolution: '720p' }, 1280, 720],
  [{ aspectKey: '1:1' }, 1080, 1080],
])('%j of a 4:3 canvas is %d × %d', (wanted, width, height) =>
  expect(exportSizeFor(wanted, 1440, 1080)).toEqual({ width, height }),
)

const film = { id: 'M1', startMs: 0, durationMs: 3000 }

/**
 * Sets up an editor with one film and a small server in place of the cloud. An order gets the id
 * `j`, a question about that job gets the given `job`, and any other request is answered as a file
 * kept in the library. The shell is spread last, so a test can add abilities or replace the
 * connection.
 */
async function withRenderer(job: object, shell: Partial<EditorShell> = {}) {
  const { apiBase, requests } = await startApiServer(({ path }) => {
    if (path.endsWith('/render-jobs')) return { body: { id: 'j' } }
    if (path.endsWith('/render-jobs/j')) return { body: { id: 'j', ...job } }
    return { body: { orgFileId: 'kept', fileName: 'Film.mp4' } }
  })
  const getAuthHeaders = () => ({ authorization: 'secret' })
  return {
    apiBase,
    requests,
    ...agentEditor([film], {}, { connection: { apiBase, orgId: 'org', getAuthHeaders }, ...shell }),
  }
}

// The shell offers no local renderer, so the cloud has to take over and the summary must give the
// reason. The answer carries `kept`, the id from saving to the library, and not `film`, the id
// that the job itself reported.
test('what this machine cannot render, the cloud does, and the answer says why', async () => {
  const variants = [{ aspectKey: '1:1', orgFileId: 'square' }]
  const done = { status: 'done', orgFileId: 'film', streamPath: '/film', variants }
  const { call, requests } = await withRenderer(done)
  expect(await call('export_video', { resolution: '720p' })).toMatchObject({
    summary:
      'Rendered 1280×720 at 30fps (in the cloud) — in the workspace library. Rendered in the cloud because the local renderer could not: this build cannot render locally. Also rendered for 1:1 — each is its own file (see variants).',
    data: { mode: 'cloud', orgFileId: 'kept', jobId: 'j', variants },
  })
  // The first POST is the order for the render. Its body shows the defaults that were filled in,
  // as the call named only a resolution.
  const order = requests.find(({ method }) => method === 'POST')
  expect(JSON.parse(order?.body ?? '')).toMatchObject({
    payload: { width: 1280, height: 720, quality: 'balanced', excludeAudio: false },
    tier: 'normal',
  })
})

// A path that starts with a slash belongs to the API and is fetched with the session's header. A
// full address on another host must get no header at all, or the session would leak to it.
test.each([
  { streamPath: '/film', headers: { authorization: 'secret' } },
  { streamPath: 'https://storage.test/film', headers: {} },
])('the session goes along to its own cloud only: $streamPath', async ({ streamPath, headers }) => {
  const saveOutputTo = vi.fn(async ({ destinationPath }) => ({ path: destinationPath, sizeBytes: 1 }))
  const { call, apiBase } = await withRenderer(
    { status: 'done', orgFileId: 'film', streamPath },
    { capabilities: { writeFiles: true }, saveOutputTo },
  )
  const answer = await call('export_video', { destination_path: '/home/me/a.mp4', save_to_library: false })
  expect(answer.summary).toContain('written to /home/me/a.mp4')
  const url = streamPath.startsWith('/') ? apiBase + streamPath : streamPath
  // Looks at the last call because saveOutputTo is called twice: first with `checkOnly` before the
  // render, then with the source of the finished film.
  expect(saveOutputTo).toHaveBeenLastCalledWith({
    destinationPath: '/home/me/a.mp4',
    source: { url, headers },
  })
})

// Each row stops at a different check: the missing ability, the file ending, the shell's own
// rejection of the path, and the list of resolutions. The empty request list proves that no render
// was ordered.
test.each([
  [{ destination_path: '/home/me/a.mp4' }, {}, 'This build cannot write files to a path.'],
  [{ destination_path: '/home/me/a.gif' }, { writeFiles: true }, 'Videos are rendered as MP4.'],
  [{ destination_path: '/etc/a.mp4' }, { writeFiles: true }, 'Outside!'],
  [{ resolution: '8K' }, {}, '`resolution` must be one of: 720p, 1080p, 1440p, 2160p.'],
])('%j is refused before anything renders', async (args, capabilities, reason) => {
  const saveOutputTo = async () => Promise.reject(new Error('Outside!'))
  const { says, requests } = await withRenderer({}, { capabilities, saveOutputTo })
  expect(await says('export_video', args)).toContain(reason)
  expect(requests).toEqual([])
})

// The job's own message is passed on when there is one; a canceled job brings none and gets a
// fixed sentence.
test.each([
  [{ status: 'failed', errorMessage: 'Out of memory' }, 'export_video failed: Out of memory'],
  [{ status: 'canceled' }, 'export_video failed: The render was canceled from the queue.'],
])('a job that ends as %j fails the call', async (job, text) => {
  const { says } = await withRenderer(job)
  expect(await says('export_video')).toBe(text)
})

/**
 * A local renderer that records each plan it is given, so a test can look at what would have been
 * drawn.
 */
const localRenderer = () => {
  const plans: RenderPlan[] = []
  const localRenderPlan = async (plan: RenderPlan) => {
    plans.push(plan)
    return { id: 'r1', path: '/renders/Film.mp4', sizeBytes: 5 }
  }
  return { plans, shell: { capabilities: { localRenderPlan: true }, localRenderPlan } }
}
/**
 * The keys are present with the value undefined, so spreading or assigning them wipes the media of
 * the clip they are laid over.
 */
const noMedia = { orgFileId: undefined, srcUrl: undefined }
/**
 * Begins where the film ends, so the timeline lasts 7000 ms with it and 3000 ms without it.
 */
const aiBlock = { id: 'AI', startMs: 3000, durationMs: 4000, sourceType: 'ai-video' as const }

test('a block that was never generated is left out, and named', async () => {
  const { plans, shell } = localRenderer()
  const { facts, comp } = await withRenderer({}, shell)
  comp.composition.clips.push({ ...copyOf(comp.composition.clips[0]), ...aiBlock, ...noMedia } as EditorClip)
  expect(await facts('export_video')).toMatchObject({
    mode: 'local',
    notes: ['An AI block has not been generated yet and will not appear in the video.'],
  })
  // The plan ends with the film at 3000 and not at 7000: the block is gone from the render and
  // leaves no empty stretch behind.
  expect(plans).toMatchObject([{ durationMs: 3000 }])
})

// At 9:16, 720p gives 720 × 1280, the same shape as the project, so there is no note. A resolution
// alone gives 16:9 and a note with the hint. A square that was asked for gets the note without the
// hint, since its shape was chosen.
test.each([
  [{}, []],
  [{ resolution: '720p', aspect: '9:16' }, []],
  [{ resolution: '720p' }, ['To keep that, name `aspect` or leave out `resolution`.']],
  [{ aspect: '1:1' }, ['that of the project (1080×1920).']],
])('of an upright project, %j is told to be of another shape when it is', async (args, notes) => {
  const { shell } = localRenderer()
  const { facts, comp } = await withRenderer({}, shell)
  comp.setProjectSize(1080, 1920)
  expect(await facts('export_video', args)).toMatchObject({
    notes: notes.map(note => expect.stringContaining(note) as string),
  })
})

// `r1` is the id that the local renderer gave; acknowledging it after the write settles that
// render.
test('nobody is asked what should become of a film that lies where the assistant wanted it', async () => {
  const { shell } = localRenderer()
  const acknowledgeLocalRender = vi.fn(async () => {})
  const { call } = await withRenderer(
    {},
    {
      ...shell,
      capabilities: { localRenderPlan: true, writeFiles: true },
      saveOutputTo: async ({ destinationPath }) => ({ path: destinationPath, sizeBytes: 5 }),
      acknowledgeLocalRender,
    },
  )
  await call('export_video', { destination_path: '/home/me/a.mp4' })
  expect(acknowledgeLocalRender).toHaveBeenCalledWith('r1')
})

// The only clip is turned into a block without media, so the local renderer refuses, and the
// mocked cloud fails as well. The message must hold both reasons, the cloud's first.
test('where nothing but such blocks stands, the refusal says so', async () => {
  const { shell } = localRenderer()
  const { says, comp } = await withRenderer({}, shell)
  Object.assign(comp.composition.clips[0] ?? {}, aiBlock, noMedia)
  vi.spyOn(VideoEditorApi, 'createRenderJob').mockResolvedValueOnce({
    data: null,
    status: 501,
    error: 'Cloud renders need Tovu Cloud.',
  })
  expect(await says('export_video')).toBe(
    'export_video failed: Cloud renders need Tovu Cloud — and the local renderer refused: AI clips that have not been generated yet.',
  )
})

test('footage of this device never goes to the cloud', async () => {
  const { says, comp } = await withRenderer({})
  // The file id with the `local:` prefix marks footage that exists on this device alone, so even
  // an explicit wish for the cloud is refused.
  comp.updateClip('M1', { orgFileId: 'local:g' })
  expect(await says('export_video', { prefer: 'cloud' })).toContain(
    'cannot be sent to the cloud renderer. Add',
  )
})

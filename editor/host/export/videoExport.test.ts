/*
 * Takes an export from render plan to saved file against a renderer whose news, end and failure
 * each test triggers by hand. Before each test a shell with a fresh renderer is installed, one
 * local clip of four seconds goes into the composition, and the export opens in an effect scope
 * that is stopped afterwards. A test starts a render, emits news or settles its promise, then
 * reads what the export shows, the list of renders and the acknowledgements the renderer has
 * noted. The composition store and the editor session outlive a test, so both are set up anew each
 * time.
 */
import { effectScope, ref, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LocalRenderStatus, RenderEvent, RenderNews } from '../../../bridge/localRender'
import type { RenderPlan } from '../../../bridge/renderPlan'
import { createPlaybackClock } from '../../model/playbackClock'
import { createCompositionStore } from '../../model/store'
import type { EditorComposition } from '../../model/types'
import { compileRenderPlan } from '../../render/plan/compileRenderPlan'
import type { RenderPlanOptions } from '../../render/plan/planOptions'
import { installEditorShell, type LocalRenderOutput } from '../../services/editorShell'
import { useEditorSession } from '../../services/project/useEditorSession'
import { initialDestinations } from './exportDestinations'
import { deliveryOutcome } from './exportResult'
import { DEFAULT_EXPORT_SETTINGS } from './exportSettings'
import { useVideoExport, type VideoExport } from './useVideoExport'

// Pictures and probes need a real page.
vi.mock('../../render/prepare/prepareRenderPlan', () => ({
  // Goes straight to the compiler; assumeAssets comes after the spread, so it wins over the same
  // field in the options.
  prepareRenderPlan: async (composition: EditorComposition, _orgId: string, options: RenderPlanOptions) =>
    compileRenderPlan(composition, { ...options, assumeAssets: true }),
}))

/** The shell's renderer, run by hand. */
class FakeRenderer {
  /**
   * What the shell answers when asked for its render. Ending a run does not change it, so a test
   * sets it by hand.
   */
  status: LocalRenderStatus | null = null
  readonly plans: RenderPlan[] = []
  readonly acknowledged: string[] = []
  /**
   * These three belong to the latest run only, because run() replaces them. A test that still
   * needs an earlier run must keep its functions before the next one starts.
   */
  emit: (news: RenderNews) => void = () => {}
  end: (output: LocalRenderOutput | null) => void = () => {}
  fail: (error: Error) => void = () => {}

  /**
   * Arrow functions keep `this` on the renderer after install() has spread them into the shell.
   */
  readonly callbacks = {
    localRenderPlan: (plan: RenderPlan, onEvent?: (event: RenderEvent) => void) => {
      this.plans.push(plan)
      const answer = this.run(plan.id, onEvent)
      // Sent before the promise is handed back, so the export hears of 0 percent while its own
      // call is still under way.
      this.emit({ type: 'progress', percent: 0, stage: 'Rendering on this device' })
      return answer
    },
    // Attaching makes a run of its own, so emit and end then reach the window that attached.
    attachLocalRender: (onEvent?: (event: RenderEvent) => void, id?: string) => this.run(id, onEvent),
    cancelLocalRender: vi.fn(() => this.end(null)),
    localRenderStatus: async () => this.status,
    acknowledgeLocalRender: async (id: string, what?: string) => void this.acknowledged.push(`${id} ${what}`),
    downloadToDevice: vi.fn().mockResolvedValue({ outcome: 'saved', path: '/x', sizeBytes: 1 }),
  }

  private run(id = '', onEvent: (event: RenderEvent) => void = () => {}) {
    // The id is bound here, so a kept emit still speaks for its own run after another has begun.
    this.emit = news => onEvent({ id, ...news })
    return new Promise<LocalRenderOutput | null>((resolve, reject) => {
      this.end = resolve
      this.fail = reject
    })
  }
}

const finished = { path: '/renders/r1/Trip.mp4', sizeBytes: 5, previewUrl: 'tovu-local://r1' }
const tall = { width: 1080, height: 1920, sizeBytes: 5 }
/**
 * A render started by a test has an id of its own, which must replace r1 here for the two to
 * match.
 */
const doneStatus: LocalRenderStatus = {
  kind: 'done',
  id: 'r1',
  outputName: 'Trip',
  startedAt: 1,
  durationMs: 4000,
  result: finished,
}

const toThisComputer = initialDestinations({ target: 'local', defaultFileName: 'Trip' })

let renderer: FakeRenderer
let scope: EffectScope
let exporting: VideoExport
const notify = vi.fn()
const comp = createCompositionStore()

/**
 * Needs the shell and the renderer in place. Called again after scope.stop(), it plays a new
 * window on the same shell; run() answers undefined for a stopped scope, hence the check.
 */
function openWindow() {
  scope = effectScope()
  const playback = createPlaybackClock(ref(0))
  const opened = scope.run(() => useVideoExport({ editor: () => ({ comp, playback }), notify }))
  if (!opened) throw new Error('no export')
  exporting = opened
}

const session = useEditorSession()
const openProject = (projectName: string) =>
  session.openBlank({ projectName, width: 1920, height: 1080, fps: 30 })

/**
 * Copies the callbacks as they are now, so a test that adds some later has to install again.
 */
const install = () =>
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: { localRender: true },
    ...renderer.callbacks,
  })

beforeEach(() => {
  notify.mockClear()
  renderer = new FakeRenderer()
  install()
  comp.init([])
  const media = { orgFileId: 'local:a', srcUrl: 'tovu-local://a', mimeType: 'video/mp4', durationMs: 4000 }
  comp.addFileClip(comp.mainTrack?.id ?? '', media)
  openProject('Trip')
  openWindow()
})
afterEach(() => {
  scope.stop()
  installEditorShell(null)
})

/**
 * Answers once the plan has reached the renderer. The export itself is not awaited, since it
 * settles only when the test ends the render. Plans are counted from before the call, so this also
 * works for a second render.
 */
async function startRender() {
  exporting.beginExport(comp.exportPayload())
  const { length } = renderer.plans
  void exporting.generateExport({ ...DEFAULT_EXPORT_SETTINGS, resolution: '480p', fps: 25 }, 'local')
  await vi.waitFor(() => expect(renderer.plans).toHaveLength(length + 1))
}
const film = () => exporting.state.shown
const phase = () => film()?.phase
const isOver = () => vi.waitFor(() => expect(phase()?.is).not.toMatch(/preparing|running/))
/**
 * For a film that was sent, how much of it arrived: nothing, partly or all. Otherwise the bare
 * name of the phase.
 */
const outcome = () => {
  const now = phase()
  return now?.is === 'sent' ? deliveryOutcome(now.results) : now?.is
}
const beginExport = () => exporting.beginExport(comp.exportPayload())

test('a finished render is delivered once, and offered again while nothing changes', async () => {
  await startRender()
  // 480 × 1920 / 1080 is 853.3, and the plan has the even width 854.
  expect(renderer.plans[0]).toMatchObject({ width: 854, height: 480, fps: 25, outputName: 'Trip' })
  renderer.emit({ type: 'progress', percent: 40, stage: 'Rendering', remainingMs: 9000 })
  expect(phase()).toMatchObject({ progress: 40, stage: 'Rendering', remainingMs: 9000 })
  const id = renderer.plans[0]?.id ?? ''
  // Set before the render ends, and with the id of the plan, so that the refreshed list finds the
  // same render as done.
  renderer.status = { ...doneStatus, id }
  renderer.end(finished)
  await isOver()
  await exporting.list.refreshRenderJobs()
  expect(exporting.list.renderRows.value).toMatchObject([{ id, status: 'done' }])

  renderer.callbacks.downloadToDevice.mockResolvedValueOnce({ outcome: 'cancelled' })
  await exporting.exportToDestinations(toThisComputer)
  expect(outcome()).toBe('nothing')
  // An acknowledgement tells the shell that the render is settled, so a cancelled save must not
  // send one.
  expect(renderer.acknowledged).toEqual([])

  await exporting.retryDelivery()
  expect(outcome()).toBe('all')
  expect(renderer.callbacks.downloadToDevice).toHaveBeenLastCalledWith({
    url: 'tovu-local://r1',
    headers: {},
    suggestedName: 'Trip.mp4',
  })
  expect(renderer.acknowledged).toEqual([`${id} saved`])
  expect(exporting.list.renderRows.value).toEqual([])

  beginExport()
  expect(phase()).toMatchObject({ is: 'ready', video: { generatedUrl: 'tovu-local://r1' } })
  // A new clip makes the film outdated: it is no longer offered, and the shell is told in the
  // background that it was dismissed, hence the wait.
  comp.addTextClip('Hello', 0)
  beginExport()
  expect(film()).toBeNull()
  await vi.waitFor(() => expect(renderer.acknowledged).toEqual([`${id} saved`, `${id} dismissed`]))
})

test('a save that was cancelled is no success beside others, and each file can still be saved', async () => {
  await startRender()
  const variants = [{ key: '9:16' as const, path: '/tall.mp4', previewUrl: 'tovu-local://tall', ...tall }]
  renderer.end({ ...finished, variants })
  await isOver()
  const { downloadToDevice } = renderer.callbacks
  downloadToDevice.mockResolvedValueOnce({ outcome: 'cancelled' })
  await exporting.exportToDestinations(toThisComputer)
  expect(downloadToDevice).toHaveBeenCalledTimes(1) // who cancels the film is not asked for its versions
  expect(outcome()).toBe('nothing')

  // Looks the line up in the present results. Saving replaces them, so each step asks again rather
  // than keeping a line.
  const row = (key: string) => {
    const now = phase()
    const found = now?.is === 'sent' && now.results.find(result => result.key === key)
    if (!found) throw new Error(`no line ${key}`)
    return found
  }
  // One file of two is saved now, so the outcome is partly and the render stays listed until the
  // film follows.
  await exporting.saveFile(row('device-9:16'))
  expect(downloadToDevice.mock.lastCall?.[0]).toMatchObject({ suggestedName: 'Trip-9x16.mp4' })
  expect(outcome()).toBe('partly')
  expect(exporting.list.renderRows.value).toHaveLength(1)
  await exporting.saveFile(row('device'))
  expect(outcome()).toBe('all')
  expect(exporting.list.renderRows.value).toEqual([])
})

const clip = () => comp.composition.clips[0]?.id ?? ''
/**
 * Two keyframes, at 0 and 1000 ms: fromGreyTo(0.5) goes from saturation 0 to 0.5, with the other
 * colours at rest.
 */
const fromGreyTo = (saturation: number) => ({
  keyframes: [0, saturation].map((value, index) => ({
    atMs: 1000 * index,
    easing: 'linear' as const,
    grade: {
      exposure: 0,
      contrast: 0,
      saturation: value,
      temperature: 0,
      tint: 0,
      highlights: 0,
      shadows: 0,
    },
  })),
})

// The changes are functions because the clip and the export exist only once beforeEach has run.
// The first one alters a single number deep in the second keyframe, 0.5 to 1, which a shallow
// comparison would overlook.
test.each([
  ['the colours of a keyframe', () => comp.updateClip(clip(), fromGreyTo(1))],
  ['a further shape', () => comp.setExtraAspects(['9:16'])],
  ['the sound of the export', () => exporting.applyExportSettings({ excludeAudio: true })],
])('a film is not offered any more after a change of %s', async (_what, change) => {
  comp.updateClip(clip(), fromGreyTo(0.5))
  await startRender()
  renderer.end(finished)
  await isOver()
  beginExport()
  expect(phase()?.is).toBe('ready')
  change()
  beginExport()
  expect(film()).toBeNull()
  expect(exporting.list.renderRows.value).toMatchObject([{ status: 'done', name: 'Trip' }]) // nobody has saved it
})

test('what only the editor shows leaves a film as it is', async () => {
  await startRender()
  renderer.end(finished)
  await isOver()
  // The snap mode is kept in the composition too, yet it must not count as a change of the film.
  comp.setSnapMode(!comp.composition.snapMode)
  beginExport()
  expect(phase()?.is).toBe('ready')
})

test('the editor stays free during a render, whose video is that of its beginning', async () => {
  await startRender()
  exporting.minimizeExport()
  expect(exporting.state).toMatchObject({ exportDialogOpen: false, shown: { phase: { is: 'running' } } })
  expect(session.minimized.value).toBe(false)
  comp.addTextClip('Hello', 0)
  // Asking for an export during the render leaves the render alone. Its film lacks the text added
  // above, so the next request, after the end, offers none.
  beginExport()
  renderer.end(finished)
  await isOver()
  beginExport()
  expect(film()).toBeNull()
})

test('another project can be exported while the film of the first is being made', async () => {
  await startRender()
  // Kept because the second render will replace renderer.end.
  const endOfFirst = renderer.end
  exporting.minimizeExport()
  await session.leave()
  exporting.editorClosed()

  comp.init([])
  comp.addTextClip('Second', 0)
  openProject('Second')
  beginExport()
  // The film of the project that was left stays on show until beginAnew puts it aside; its render
  // goes on.
  expect(film()).toMatchObject({ title: 'Trip', phase: { is: 'running' } })
  expect(exporting.standing.value).toBe('foreign')

  exporting.beginAnew()
  expect(film()).toBeNull()
  void exporting.generateExport(DEFAULT_EXPORT_SETTINGS, 'local')
  await vi.waitFor(() => expect(renderer.plans).toHaveLength(2))
  renderer.emit({ type: 'waiting', behind: 'Trip', isPaused: true })
  expect(phase()).toEqual({ is: 'preparing', stage: 'Waiting for “Trip”, which is paused' })
  renderer.emit({ type: 'waiting', behind: '', isPaused: false }) // somebody else's
  expect(phase()).toEqual({ is: 'preparing', stage: 'Waiting for another export on this computer' })
  expect(exporting.list.renderRows.value.map(({ name }) => name)).toEqual(['Second', 'Trip'])
  // Two renders are open, and the cancel must name the second one and spare the first.
  exporting.cancelRender()
  expect(renderer.callbacks.cancelLocalRender.mock.calls).toEqual([[renderer.plans[1]?.id]])

  void exporting.generateExport(DEFAULT_EXPORT_SETTINGS, 'local')
  await vi.waitFor(() => expect(renderer.plans).toHaveLength(3))
  renderer.emit({ type: 'waiting', behind: 'Trip', isPaused: false })
  // The first render ends while the other still waits. That may only change its row in the list,
  // not the film on show.
  endOfFirst(finished)
  renderer.emit({ type: 'progress', percent: 2, stage: 'Fetching media' })
  expect(film()).toMatchObject({ title: 'Second', phase: { is: 'running', progress: 2 } })
  await vi.waitFor(() =>
    expect(exporting.list.renderRows.value).toMatchObject([
      { name: 'Second', status: 'running' },
      { name: 'Trip', status: 'done' },
    ]),
  )
  renderer.end(null)
})

test('the video of a post goes by the title of the post', async () => {
  const { mode, title } = session.project.value
  // In this mode the part before the dash is dropped, for the plan as for the title.
  mode.value = 'variant'
  title.value = 'Edit — Summer sale'
  await startRender()
  expect(renderer.plans[0]?.outputName).toBe('Summer sale')
  expect(film()?.title).toBe('Summer sale')
  renderer.end(null)
})

test('a cancelled render ends quietly, and the next one is not touched by its end', async () => {
  await startRender()
  const { emit: emitOfFirst, end: endOfFirst } = renderer
  // The fake's cancel calls end, so with an empty one the first promise stays open until
  // endOfFirst settles it.
  renderer.end = () => {} // it takes its time
  exporting.cancelRender()
  expect(phase()).toEqual({ is: 'stopped', why: '' })

  void exporting.generateExport(DEFAULT_EXPORT_SETTINGS, 'local')
  await vi.waitFor(() => expect(renderer.plans).toHaveLength(2))
  // Late news of the cancelled render: 90 percent here must leave the second at 0.
  emitOfFirst({ type: 'progress', percent: 90, stage: 'Rendering' })
  endOfFirst(null)
  await vi.waitFor(() => expect(phase()).toMatchObject({ is: 'running', progress: 0 }))
  expect(notify).not.toHaveBeenCalled()
  renderer.end(null)
})

test('failures and refusals are told and leave the export as it was', async () => {
  await startRender()
  renderer.fail(new Error('The disk is full.'))
  await isOver()
  const why = 'The local render failed: The disk is full. Nothing was uploaded — you can try again.'
  expect(phase()).toEqual({ is: 'stopped', why })
  expect(exporting.state.exportDialogOpen).toBe(true)
  expect(notify).not.toHaveBeenCalled() // the dialog says it already

  // A clip without its source is refused before the renderer is asked, so the number of plans
  // stays at one.
  comp.updateClip(clip(), { unresolved: { fileName: 'a.mp4', reason: 'missing' } })
  await exporting.generateExport(DEFAULT_EXPORT_SETTINGS, 'local')
  expect(renderer.plans).toHaveLength(1)
  expect(phase()).toMatchObject({ why: expect.stringContaining('Clips whose source is missing') })
})

test('a new window finds the running render, follows it and dismisses its result', async () => {
  scope.stop()
  renderer.status = {
    kind: 'running',
    id: 'r1',
    outputName: 'Trip',
    startedAt: 1,
    durationMs: 4000,
    percent: 30,
    stage: 'Rendering',
    paused: true,
  }
  openWindow()
  await vi.waitFor(() => expect(exporting.list.renderRows.value).toHaveLength(1))
  await exporting.list.restoreRender()
  expect(exporting.state.exportDialogOpen).toBe(true)
  expect(phase()).toMatchObject({ is: 'running', progress: 30, pause: { code: 'user' } })
  renderer.emit({ type: 'progress', percent: 60, stage: 'Rendering' })
  expect(phase()).toMatchObject({ progress: 60 })

  // The status changes before the promise settles, so whoever asks the shell at the end already
  // finds the render done.
  renderer.status = doneStatus
  renderer.end(finished)
  await isOver()
  expect(phase()).toMatchObject({ video: { generatedUrl: 'tovu-local://r1' } })
  const { minimized } = session
  minimized.value = true
  const [row] = exporting.list.renderRows.value
  if (row) await exporting.list.dismissRenderJob(row)
  expect(exporting.state).toMatchObject({ exportDialogOpen: false, shown: null })
  expect(exporting.list.renderRows.value).toEqual([])
  expect(minimized.value).toBe(true) // dismissing a render opens nothing
  // The session is shared by the tests, so the flag is put back.
  minimized.value = false
})

test('exports that a crash cut short are finished, and saved with their further shapes', async () => {
  scope.stop()
  const variants = [{ key: '9:16', path: '/tall.mp4', previewUrl: 'tovu-local://tall' }]
  const facts = { percent: 70, startedAt: 1, durationMs: 4000 }
  const waited = { ...facts, id: 'r2', outputName: 'Second', percent: 0 }
  const pending = { ...facts, id: 'r1', outputName: 'Trip', others: [waited] }
  const resumed: unknown[] = []
  // The two callbacks for interrupted renders exist in this test only, and a second install()
  // hands them to the shell.
  Object.assign(renderer.callbacks, {
    pendingLocalRender: async () => pending,
    async resumePendingLocalRender(_onEvent: unknown, id: string) {
      resumed.push(id)
      return id === 'r1' ? { ...finished, variants } : null
    },
  })
  install()
  openWindow()
  const { interrupted, list } = exporting
  await vi.waitFor(() => expect(interrupted.pendingRender.value).toEqual(pending))
  const { downloadToDevice } = renderer.callbacks
  // One answer for the film and one for its 9:16 version. The second render resumes to null, which
  // leaves nothing to save, so these two are enough.
  downloadToDevice.mockResolvedValueOnce({ outcome: 'saved', path: '/Trip.mp4', sizeBytes: 1 })
  downloadToDevice.mockResolvedValueOnce({ outcome: 'failed', error: 'Unplugged' })
  await interrupted.resumeInterruptedExport()
  expect(resumed).toEqual(['r1', 'r2'])
  expect(downloadToDevice.mock.calls.map(([{ suggestedName }]) => suggestedName)).toEqual([
    'Trip.mp4',
    'Trip-9x16.mp4',
  ])
  expect(notify).toHaveBeenLastCalledWith('The export finished, but not all of it was saved', 'warning')

  await list.restoreRender()
  expect(outcome()).toBe('partly')
  // Both prepared answers are used up, so the retry meets the default one, which saves.
  await exporting.retryDelivery()
  expect(outcome()).toBe('all')
  expect(list.renderRows.value).toEqual([])
})

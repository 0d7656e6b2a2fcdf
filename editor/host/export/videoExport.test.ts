import { effectScope, ref, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LocalRenderStatus, RenderEvent } from '../../../bridge/localRender'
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
  prepareRenderPlan: async (composition: EditorComposition, _orgId: string, options: RenderPlanOptions) =>
    compileRenderPlan(composition, { ...options, assumeAssets: true }),
}))

/** The shell's renderer, run by hand. */
class FakeRenderer {
  status: LocalRenderStatus | null = null
  readonly plans: RenderPlan[] = []
  readonly acknowledged: string[] = []
  emit: (event: RenderEvent) => void = () => {}
  end: (output: LocalRenderOutput | null) => void = () => {}
  fail: (error: Error) => void = () => {}

  readonly callbacks = {
    localRenderPlan: (plan: RenderPlan, onEvent?: (event: RenderEvent) => void) => {
      this.plans.push(plan)
      return this.run(onEvent)
    },
    attachLocalRender: (onEvent?: (event: RenderEvent) => void) => this.run(onEvent),
    cancelLocalRender: () => this.end(null),
    localRenderStatus: async () => this.status,
    acknowledgeLocalRender: async (id: string, what?: string) => void this.acknowledged.push(`${id} ${what}`),
    downloadToDevice: vi.fn().mockResolvedValue({ outcome: 'saved', path: '/x', sizeBytes: 1 }),
  }

  private run(onEvent: (event: RenderEvent) => void = () => {}) {
    this.emit = onEvent
    return new Promise<LocalRenderOutput | null>((resolve, reject) => {
      this.end = resolve
      this.fail = reject
    })
  }
}

const finished = { path: '/renders/r1/Trip.mp4', sizeBytes: 5, previewUrl: 'tovu-local://r1' }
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

function openWindow() {
  scope = effectScope()
  const playback = createPlaybackClock(ref(0))
  const opened = scope.run(() => useVideoExport({ editor: () => ({ comp, playback }), notify }))
  if (!opened) throw new Error('no export')
  exporting = opened
}

beforeEach(() => {
  notify.mockClear()
  renderer = new FakeRenderer()
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: { localRender: true },
    ...renderer.callbacks,
  })
  comp.init([])
  const media = { orgFileId: 'local:a', srcUrl: 'tovu-local://a', mimeType: 'video/mp4', durationMs: 4000 }
  comp.addFileClip(comp.mainTrack?.id ?? '', media)
  useEditorSession().projectName.value = 'Trip'
  openWindow()
})
afterEach(() => {
  scope.stop()
  installEditorShell(null)
})

async function startRender() {
  exporting.beginExport(comp.exportPayload())
  const { length } = renderer.plans
  void exporting.generateExport({ ...DEFAULT_EXPORT_SETTINGS, resolution: '480p', fps: 25 }, 'local')
  await vi.waitFor(() => expect(renderer.plans).toHaveLength(length + 1))
}
const isOver = () => vi.waitFor(() => expect(exporting.state.generating).toBe(false))

test('a finished render is delivered once, and offered again while nothing changes', async () => {
  await startRender()
  expect(renderer.plans[0]).toMatchObject({ width: 854, height: 480, fps: 25, outputName: 'Trip' })
  renderer.emit({ type: 'progress', percent: 40, stage: 'Rendering', remainingMs: 9000 })
  expect(exporting.state).toMatchObject({ progress: 40, progressStage: 'Rendering', remainingMs: 9000 })
  renderer.status = doneStatus
  renderer.end(finished)
  await isOver()
  await vi.waitFor(() => expect(exporting.list.hasSomethingToShow.value).toBe(true))

  renderer.callbacks.downloadToDevice.mockResolvedValueOnce({ outcome: 'cancelled' })
  await exporting.exportToDestinations(toThisComputer)
  expect(deliveryOutcome(exporting.state.results)).toBe('nothing')
  expect(renderer.acknowledged).toEqual([])

  await exporting.exportToDestinations(toThisComputer)
  expect(deliveryOutcome(exporting.state.results)).toBe('all')
  expect(renderer.callbacks.downloadToDevice).toHaveBeenLastCalledWith({
    url: 'tovu-local://r1',
    headers: {},
    suggestedName: 'Trip.mp4',
  })
  expect(renderer.acknowledged).toEqual(['r1 saved'])
  expect(exporting.list.hasSomethingToShow.value).toBe(false)

  exporting.beginExport(comp.exportPayload())
  expect(exporting.state.rendered?.generatedUrl).toBe('tovu-local://r1')
  comp.addTextClip('Hello', 0)
  exporting.beginExport(comp.exportPayload())
  expect(exporting.state.rendered).toBeNull()
  await vi.waitFor(() => expect(renderer.acknowledged).toEqual(['r1 saved', 'r1 dismissed']))
})

test('the editor stays free during a render, whose video is that of its beginning', async () => {
  await startRender()
  exporting.minimizeExport()
  expect(exporting.state).toMatchObject({ exportDialogOpen: false, generating: true })
  expect(useEditorSession().minimized.value).toBe(false)
  comp.addTextClip('Hello', 0)
  exporting.beginExport(comp.exportPayload())
  renderer.end(finished)
  await isOver()
  exporting.beginExport(comp.exportPayload())
  expect(exporting.state.rendered).toBeNull()
})

test('the video of a post goes by the title of the post', async () => {
  const { mode, title } = useEditorSession()
  mode.value = 'variant'
  title.value = 'Edit — Summer sale'
  try {
    await startRender()
    expect(renderer.plans[0]?.outputName).toBe('Summer sale')
    exporting.minimizeExport()
    expect(exporting.state.renderTitle).toBe('Summer sale')
    renderer.end(null)
  } finally {
    mode.value = 'file'
  }
})

test('a cancelled render ends quietly, and the next one is not touched by its end', async () => {
  await startRender()
  const endOfFirst = renderer.end
  renderer.end = () => {} // it takes its time
  exporting.cancelRender()
  expect(exporting.state.generating).toBe(false)

  void exporting.generateExport(DEFAULT_EXPORT_SETTINGS, 'local')
  await new Promise(resolve => setTimeout(resolve, 30))
  expect(renderer.plans).toHaveLength(1) // the shell is still busy
  endOfFirst(null)
  await vi.waitFor(() => expect(renderer.plans).toHaveLength(2))
  expect(exporting.state).toMatchObject({ generating: true, rendered: null })
  expect(notify).not.toHaveBeenCalled()
  renderer.end(null)
})

test('failures and refusals are told and leave the export as it was', async () => {
  await startRender()
  renderer.fail(new Error('The disk is full.'))
  await isOver()
  const text = 'The local render failed: The disk is full. Nothing was uploaded — you can try again.'
  expect(exporting.state).toMatchObject({ failure: text, exportDialogOpen: true })
  expect(notify).not.toHaveBeenCalled() // the dialog says it already

  comp.updateClip(comp.composition.clips[0]?.id ?? '', {
    unresolved: { fileName: 'a.mp4', reason: 'missing' },
  })
  await exporting.generateExport(DEFAULT_EXPORT_SETTINGS, 'local')
  expect(renderer.plans).toHaveLength(1)
  expect(exporting.state.failure).toContain('Clips whose source is missing')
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
  expect(exporting.state).toMatchObject({ exportDialogOpen: true, generating: true, renderPaused: true })

  renderer.status = doneStatus
  renderer.end(finished)
  await isOver()
  expect(exporting.state.rendered?.generatedUrl).toBe('tovu-local://r1')
  await vi.waitFor(() => expect(exporting.list.selected.value?.status).toBe('done'))
  renderer.status = null
  if (exporting.list.selected.value) await exporting.list.dismissRenderJob(exporting.list.selected.value)
  expect(exporting.state).toMatchObject({ exportDialogOpen: false, rendered: null })
  expect(exporting.list.hasSomethingToShow.value).toBe(false)
})

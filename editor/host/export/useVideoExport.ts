import { computed, onScopeDispose, watch } from 'vue'
import type { RenderEvent } from '../../../bridge/localRender'
import { useFileReveal } from '../../files/listing/useFileReveal'
import { clipEndMs } from '../../model/media'
import { copyOf } from '../../model/store/copies'
import type { RenderPayload } from '../../model/store/payloadTypes'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import { useMissingServices } from '../../services/missingServices'
import { useEditorSession, type EditorSession } from '../../services/project/useEditorSession'
import { useActiveOrg } from '../../services/sharedState'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { EditorHandle } from '../../workspace/editorContract'
import type { Notify, ToastTone } from '../../workspace/editorToast'
import { orderCloudRender, type RenderWork } from '../cloudRenders/orderCloudRender'
import { captureCoverFrame } from './coverFrame'
import { deliver } from './delivery/deliver'
import type { DeliveryOrder } from './delivery/order'
import { createReport } from './delivery/report'
import { replacePostVideo, type VariantTarget } from './delivery/replacePostVideo'
import { initialDestinations, type ExportDestinations } from './exportDestinations'
import { makePoster } from './exportPoster'
import { isComplete, type ExportResult } from './exportResult'
import type { ExportChoices, ExportSettings } from './exportSettings'
import { renderLocally, type LocalOutcome } from './localExport'
import { createRenderState, releaseVideo, renderedOf, resetRenderState, tellFailure } from './renderState'
import { cloudBlockedReason, type RenderTarget } from './renderTarget'
import { useInterruptedExport } from './useInterruptedExport'
import { useRenderList } from './useRenderList'

interface ExportHost {
  /** The mounted editor, open or not. */
  editor: () => Pick<EditorHandle, 'comp' | 'playback'> | null | undefined
  notify: Notify
}

export type VideoExport = ReturnType<typeof useVideoExport>

const postOnly = { ...initialDestinations({ target: 'local' }), device: { enabled: false } }

const MINIMIZE_AFTER_MS = 60_000

/**
 * The exports of one window, from the editor's request to the file in its place. `ExportScreens` shows them; the
 * host calls `beginExport` for the editor's `export` event and `editorClosed` when a project closes.
 */
export function useVideoExport({ editor, notify }: ExportHost) {
  const session = useEditorSession()
  const { orgId } = useActiveOrg()
  const state = createRenderState()
  /** Raised by every cancel and every new render: what began before has no say any more. */
  let epoch = 0
  let minimizeTimer: ReturnType<typeof setTimeout> | undefined

  const missing = useMissingServices()
  const list = useRenderList({ state, orgId, session, notify, onRenderEvent, reset })
  const interrupted = useInterruptedExport({ state, session, notify, onRenderEvent, list })

  const title = computed(() => exportTitle(session))
  const defaultFileName = computed(() => state.renderTitle || title.value || 'video')
  const durationMs = computed(() => Math.max(0, ...(state.heldPayload?.clips ?? []).map(clipEndMs)))

  watch(
    () => state.exportDialogOpen,
    isOpen => isOpen && editor()?.playback.pause(),
  )

  // The one place that lets go of a video, whatever takes its place.
  watch(
    () => state.rendered,
    (_now, before) => releaseVideo(before),
  )
  onScopeDispose(() => releaseVideo(state.rendered))

  function reset(): void {
    epoch++
    clearTimeout(minimizeTimer)
    resetRenderState(state)
    session.minimized.value = false
  }

  // ---- Beginning ----

  /** The editor asked for an export of what it shows. */
  function beginExport(payload: RenderPayload): void {
    state.heldPayload = payload
    if (state.rendered && state.rendered.renderedPayloadJson !== JSON.stringify(payload))
      state.rendered = null
    if (!state.generating) state.renderTitle = null
    state.results = []
    state.failure = ''
    state.exportDialogOpen = true
    void showPoster(payload)
    if (session.mode.value !== 'variant' && state.accounts.length === 0) void loadSocialDestinations()
  }

  async function loadSocialDestinations(): Promise<void> {
    if (!orgId.value) return
    const { data } = await VideoEditorApi.listDestinations(orgId.value)
    if (Array.isArray(data)) state.accounts = data
  }

  async function showPoster(payload: RenderPayload): Promise<void> {
    if (state.posterUrl) return
    const urlOf = (id: string) =>
      session.restoredMediaUrls.value[id] ??
      session.seedMedia.value.find(({ orgFileId }) => orgFileId === id)?.srcUrl
    const url = await makePoster(payload, urlOf)
    if (!url) return
    if (state.posterUrl || state.heldPayload !== payload) URL.revokeObjectURL(url)
    else state.posterUrl = url
  }

  function applyExportSettings(choices: ExportChoices): void {
    session.exportSettings.value = choices
    state.rendered = null
  }

  async function generateExport(settings: ExportSettings, target: RenderTarget = 'cloud'): Promise<void> {
    const composition = editor()?.comp.composition
    const payload = state.heldPayload
    if (!payload || !composition) return
    Object.assign(state, {
      results: [],
      failure: '',
      rendered: null,
      generating: true,
      progress: 0,
      progressStage: '',
      remainingMs: undefined,
      generateStartedAt: Date.now(),
      canMinimize: false,
      renderWhere: target,
      attachedRenderId: null,
    })
    clearTimeout(minimizeTimer)
    minimizeTimer = setTimeout(() => (state.canMinimize = true), MINIMIZE_AFTER_MS)

    const mine = ++epoch
    const work: RenderWork = {
      payload,
      composition: copyOf(composition), // edits go on meanwhile
      settings,
      projectName: title.value,
      isCancelled: () => epoch !== mine,
      onStage: stage => void (epoch !== mine || (state.progressStage = stage)),
    }
    await (target === 'local' ? renderHere(work) : renderInCloud(work))
  }

  async function renderHere(work: RenderWork): Promise<void> {
    const outcome = await renderLocally({
      ...work,
      orgId: orgId.value ?? '',
      onEvent: event => void (work.isCancelled() || onOwnRenderEvent(event)),
    })
    if (!work.isCancelled()) await finish(outcome, JSON.stringify(work.payload))
  }

  async function renderInCloud(work: RenderWork): Promise<void> {
    const payloadJson = JSON.stringify(work.payload)
    try {
      const blocked = cloudBlockedReason(work.settings, durationMs.value, work.composition, missing.value)
      if (blocked || !orgId.value) throw new Error(blocked || 'Sign in to render in the cloud.')
      const jobId = await orderCloudRender(orgId.value, work)
      if (!jobId) return
      state.attachedRenderId = jobId
      void list.refreshRenderJobs()
      await list.followCloudJob(jobId, payloadJson)
    } catch (error) {
      if (work.isCancelled()) return
      const message = messageOf(error, 'Could not start the render')
      tellFailure(state, notify, message, 'error')
      state.generating = false
    }
  }

  const fail = (text: string, tone: ToastTone) => tellFailure(state, notify, text, tone)

  async function finish(result: LocalOutcome, payloadJson: string): Promise<void> {
    Object.assign(state, { renderPaused: false, pauseInfo: null, remainingMs: undefined })
    if (result.outcome === 'done') {
      state.rendered = renderedOf(result.output, payloadJson)
      state.progress = 100
      notify('Rendered on this device')
    }
    if (result.outcome === 'unavailable') fail('This build cannot render on your device.', 'warning')
    if (result.outcome === 'refused') {
      const reasons = result.reasons.join(' and ')
      fail(`${reasons} can't be rendered on this device yet. Remove it to export.`, 'warning')
    }
    if (result.outcome === 'failed') {
      const message = result.message.replace(/\.$/, '')
      fail(`The local render failed: ${message}. Nothing was uploaded — you can try again.`, 'error')
    }
    state.generating = false
    await list.attachOwnRender()
    await list.refreshRenderJobs()
  }

  // ---- While it runs ----

  function onOwnRenderEvent(event: RenderEvent): void {
    if (!state.attachedRenderId) void list.attachOwnRender()
    onRenderEvent(event)
  }

  function onRenderEvent(event: RenderEvent): void {
    if (event.type === 'paused') {
      const { code, detail, needBytes } = event
      Object.assign(state, { renderPaused: true, pauseInfo: { code, detail, needBytes } })
    }
    // Progress from just before a pause can arrive after it, so only this ends one.
    if (event.type === 'resumed') Object.assign(state, { renderPaused: false, pauseInfo: null })
    if (event.type === 'progress') {
      state.progress = event.percent
      state.remainingMs = event.remainingMs
      if (event.stage) state.progressStage = event.stage
    }
  }

  function pauseRender(): void {
    currentEditorShell()?.pauseLocalRender?.()
    Object.assign(state, { renderPaused: true, pauseInfo: { code: 'user', detail: '' } })
  }

  const resumeRender = () => currentEditorShell()?.resumeLocalRender?.()

  /** Only the render on show ends; another one goes on. */
  function cancelRender(): void {
    epoch++
    const { renderWhere, attachedRenderId } = state
    if (renderWhere === 'local') currentEditorShell()?.cancelLocalRender?.()
    else if (attachedRenderId && orgId.value) {
      void VideoEditorApi.cancelRenderJob(orgId.value, attachedRenderId).then(list.refreshRenderJobs)
    }
    Object.assign(state, {
      renderPaused: false,
      pauseInfo: null,
      generating: false,
      progressStage: '',
      progress: 0,
      remainingMs: undefined,
      attachedRenderId: null,
    })
    void list.refreshRenderJobs()
  }

  /** The render goes on in the small bar, and the edit is free again. */
  function minimizeExport(): void {
    state.renderTitle ??= title.value || null
    state.exportDialogOpen = false
  }

  // ---- When it is finished ----

  /** Without destinations the video takes the place of a post's. */
  async function exportToDestinations(
    destinations: ExportDestinations | null,
    earlier: readonly ExportResult[] = [],
  ): Promise<void> {
    const { rendered } = state
    const isPost = session.mode.value === 'variant'
    if (!rendered || (!destinations && !isPost)) return
    Object.assign(state, { exporting: true, results: [], sentTo: destinations, progressStage: '' })
    const order = {
      rendered,
      destinations: destinations ?? postOnly,
      defaultFileName: defaultFileName.value,
      orgId: orgId.value,
      session,
      onStage: (stage: string) => void (state.progressStage = stage),
    }
    try {
      state.results = isPost ? await sendToPost(order) : await deliver(order, earlier)
      if (isComplete(state.results)) await list.noteDelivered()
    } finally {
      state.exporting = false
    }
    if (state.results.every(({ ok }) => ok)) session.filesChangedSignal.value++
  }

  async function sendToPost(order: DeliveryOrder): Promise<ExportResult[]> {
    const report = createReport()
    await replacePostVideo(order, session.variantTarget.value as VariantTarget | null, report)
    if (isComplete(report.rows)) notify('Edited video saved — ready to publish')
    return report.rows
  }

  /** Sends the finished video once more to the places that it did not reach. */
  const retryDelivery = () => exportToDestinations(state.sentTo, state.results)

  function openResult({ open }: ExportResult): void {
    if (open?.kind === 'path') void currentEditorShell()?.revealInFolder?.({ path: open.path })
    if (open?.kind !== 'cloud-file') return
    useFileReveal().requestReveal(open.orgFileId)
    state.exportDialogOpen = false
    session.minimized.value = true
  }

  /** A render and its result outlive the editor. */
  function editorClosed(): void {
    if (!list.hasSomethingToShow.value) return reset()
    state.exportDialogOpen = false
    session.minimized.value = true
  }

  return {
    state,
    session,
    editor,
    missing,
    list,
    interrupted,
    title,
    defaultFileName,
    durationMs,
    beginExport,
    editorClosed,
    applyExportSettings,
    loadSocialDestinations,
    captureFrame: (timeMs: number) => captureCoverFrame(editor(), timeMs),
    generateExport,
    pauseRender,
    resumeRender,
    cancelRender,
    minimizeExport,
    exportToDestinations,
    retryDelivery,
    openResult,
  }
}

/** The video of a post is opened under a title of its own, such as "Edit — Summer sale", and has no project. */
function exportTitle({ mode, title, projectName }: EditorSession): string {
  return mode.value === 'variant' ? title.value.replace(/^Edit\s*[—-]\s*/, '') : projectName.value
}

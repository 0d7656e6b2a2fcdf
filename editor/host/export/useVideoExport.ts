import { computed, watch } from 'vue'
import type { RenderEvent } from '../../../bridge/localRender'
import { clipEndMs } from '../../model/media'
import { copyOf } from '../../model/store/copies'
import type { RenderPayload } from '../../model/store/payloadTypes'
import { currentEditorShell } from '../../services/editorShell'
import { useEditorSession } from '../../services/project/useEditorSession'
import { useActiveOrg } from '../../services/sharedState'
import type { EditorHandle } from '../../workspace/editorContract'
import type { ToastTone } from '../../workspace/editorToast'
import { currentAspect } from '../../workspace/inspector/stageSizes'
import type { Notify } from '../../workspace/editorToast'
import { deliver } from './delivery'
import type { ExportDestinations } from './exportDestinations'
import { makePoster } from './exportPoster'
import type { ExportResult } from './exportResult'
import type { ExportSettings } from './exportSettings'
import { renderLocally, type LocalOutcome } from './localExport'
import { createRenderState, renderedOf, resetRenderState } from './renderState'
import type { RenderTarget } from './renderTarget'
import { useInterruptedExport } from './useInterruptedExport'
import { useRenderList } from './useRenderList'

export interface ExportHost {
  /** The mounted editor, open or not. */
  editor: () => Pick<EditorHandle, 'comp' | 'playback'> | null | undefined
  notify: Notify
}

export type VideoExport = ReturnType<typeof useVideoExport>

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

  const list = useRenderList({ state, session, notify, onRenderEvent, reset })
  const interrupted = useInterruptedExport({ state, session, notify, onRenderEvent, list })

  const defaultFileName = computed(() => state.renderTitle || session.projectName.value || 'video')
  const durationMs = computed(() => Math.max(0, ...(state.heldPayload?.clips ?? []).map(clipEndMs)))

  watch(
    () => state.exportDialogOpen,
    isOpen => isOpen && editor()?.playback.pause(),
  )

  function reset(): void {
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
    const { exportSettings } = session
    // A project that never chose a shape is exported in its own.
    if (!exportSettings.value.aspectKey) {
      exportSettings.value = { ...exportSettings.value, aspectKey: currentAspect(payload) }
    }
    state.exportDialogOpen = true
    void showPoster(payload)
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

  function applyExportSettings(settings: ExportSettings): void {
    session.exportSettings.value = settings
    state.rendered = null
  }

  async function generateExport(settings: ExportSettings, target: RenderTarget = 'cloud'): Promise<void> {
    const composition = editor()?.comp.composition
    if (!state.heldPayload || !composition) return
    const payloadJson = JSON.stringify(state.heldPayload)
    applyExportSettings(settings)
    Object.assign(state, {
      ...{ results: [], failure: '', generating: true, progress: 0, remainingMs: undefined },
      ...{ generateStartedAt: Date.now(), canMinimize: false, renderWhere: target, attachedRenderId: null },
    })
    clearTimeout(minimizeTimer)
    minimizeTimer = setTimeout(() => (state.canMinimize = true), MINIMIZE_AFTER_MS)

    const mine = ++epoch
    const isCancelled = () => epoch !== mine
    const outcome: LocalOutcome =
      target === 'local'
        ? await renderLocally({
            ...{ composition: copyOf(composition), settings, isCancelled }, // edits go on meanwhile
            orgId: orgId.value ?? '',
            projectName: session.projectName.value,
            onStage: stage => void (isCancelled() || (state.progressStage = stage)),
            onEvent: event => void (isCancelled() || onOwnRenderEvent(event)),
          })
        : { outcome: 'unavailable' }
    if (isCancelled()) return
    await finish(outcome, payloadJson)
  }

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

  /** Also shown in the dialog: the notice is gone when the user comes back to a long render. */
  function fail(text: string, tone: ToastTone): void {
    state.failure = text
    state.progressStage = ''
    notify(text, tone)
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

  function cancelRender(): void {
    epoch++
    currentEditorShell()?.cancelLocalRender?.()
    Object.assign(state, {
      ...{ renderPaused: false, pauseInfo: null, generating: false, progressStage: '', progress: 0 },
      ...{ remainingMs: undefined, attachedRenderId: null },
    })
    void list.refreshRenderJobs()
  }

  /** The render goes on in the small bar, and the edit is free again. */
  function minimizeExport(): void {
    state.renderTitle ??= session.projectName.value || null
    state.exportDialogOpen = false
  }

  // ---- When it is finished ----

  /** The user has the video: nothing reminds them of it any more. */
  async function noteDelivered(): Promise<void> {
    if (state.rendered) state.rendered.isDelivered = true
    await list.acknowledgeAttached()
  }

  async function exportToDestinations(destinations: ExportDestinations | null): Promise<void> {
    const { rendered } = state
    if (!rendered || !destinations) return
    Object.assign(state, { exporting: true, results: [] })
    try {
      const { results, isComplete } = await deliver(rendered, destinations, defaultFileName.value)
      state.results = results
      if (isComplete) await noteDelivered()
    } finally {
      state.exporting = false
    }
    if (state.results.every(({ ok }) => ok)) session.filesChangedSignal.value++
  }

  function openResult({ open }: ExportResult): void {
    if (open?.kind === 'path') void currentEditorShell()?.revealInFolder?.({ path: open.path })
  }

  /** A render and its result outlive the editor. */
  function editorClosed(): void {
    if (!list.hasSomethingToShow.value) return reset()
    state.exportDialogOpen = false
    session.minimized.value = true
  }

  return {
    ...{ state, session, editor, list, interrupted, defaultFileName, durationMs },
    ...{ beginExport, editorClosed, applyExportSettings, generateExport },
    ...{
      pauseRender,
      resumeRender,
      cancelRender,
      minimizeExport,
      exportToDestinations,
      noteDelivered,
      openResult,
    },
  }
}

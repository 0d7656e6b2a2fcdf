import { computed, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import type { RenderAcknowledgement, RenderEvent } from '../../../bridge/localRender'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import { useMissingServices } from '../../services/missingServices'
import type { EditorSession } from '../../services/project/useEditorSession'
import type { RenderJob } from '../../services/videoEditorRecords'
import type { Notify } from '../../workspace/editorToast'
import { VideoEditorApi } from '../../services/videoEditorApi'
import { followCloudRender } from '../cloudRenders/followCloudRender'
import { renderedInCloud } from '../cloudRenders/renderedInCloud'
import { releaseVideo, renderedOf, tellFailure, type RenderedVideo, type RenderState } from './renderState'
import {
  clampRowIndex,
  cloudJobQueueRows,
  localJobQueueRows,
  mergeRenderRows,
  renderListPollDelay,
  type CloudRenderRow,
  type LocalRenderRow,
  type RenderQueueRow,
} from './renderRows'

interface Wiring {
  state: RenderState
  orgId: Readonly<Ref<string | null>>
  session: EditorSession
  notify: Notify
  onRenderEvent: (event: RenderEvent) => void
  /** Shows no render any more. */
  reset: () => void
}

/** The renders that outlive the dialog, and the way back to them. */
export function useRenderList({ state, orgId, session, notify, onRenderEvent, reset }: Wiring) {
  const missing = useMissingServices()
  const renderRows = shallowRef<RenderQueueRow[]>([])
  const selectedRow = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOver = false
  /** Raised by every look at a cloud render: only the newest writes what it sees. */
  let following = 0

  const selected = computed(() => renderRows.value[clampRowIndex(selectedRow.value, renderRows.value.length)])
  const hasSomethingToShow = computed(
    () =>
      renderRows.value.length > 0 ||
      state.generating ||
      (state.rendered !== null && !state.rendered.isDelivered),
  )

  function setRows(rows: RenderQueueRow[]): void {
    renderRows.value = rows
    selectedRow.value = clampRowIndex(selectedRow.value, rows.length)
  }

  const askStatus = async () =>
    (await currentEditorShell()
      ?.localRenderStatus?.()
      .catch(() => null)) ?? null

  async function askCloud(): Promise<RenderJob[]> {
    if (!orgId.value || missing.value['POST /video-editor/render-jobs']) return []
    const { data } = await VideoEditorApi.listRenderJobs(orgId.value, true)
    return Array.isArray(data) ? data : []
  }

  async function refreshRenderJobs(): Promise<void> {
    clearTimeout(timer)
    const [inCloud, here] = await Promise.all([askCloud(), askStatus()])
    if (isOver) return
    const rows = mergeRenderRows(renderRows.value, cloudJobQueueRows(inCloud), 'cloud')
    setRows(mergeRenderRows(rows, localJobQueueRows(here), 'local'))
    const isListed = renderRows.value.some(({ id }) => id === state.attachedRenderId)
    if (!isListed && !state.generating) state.attachedRenderId = null
    clearTimeout(timer)
    timer = setTimeout(() => void refreshRenderJobs(), renderListPollDelay(renderRows.value))
  }
  watch(orgId, () => void refreshRenderJobs(), { immediate: true })
  onScopeDispose(() => {
    isOver = true
    clearTimeout(timer)
  })

  /** The render that this window started is the one on show. */
  async function attachOwnRender(): Promise<void> {
    state.attachedRenderId = (await askStatus())?.id ?? null
  }

  // ---- Showing another render ----

  async function attachRenderJob(row: RenderQueueRow): Promise<void> {
    if (state.attachedRenderId && state.attachedRenderId !== row.id) reset()
    Object.assign(state, {
      attachedRenderId: row.id,
      renderTitle: row.name,
      renderWhere: row.kind,
      canMinimize: true,
      generateStartedAt: row.startedAt || Date.now(),
      progress: row.progress,
      progressStage: row.stage,
    })
    if (row.kind === 'cloud') {
      await attachCloudRender(row)
    } else if (row.result) {
      state.rendered = renderedOf(row.result)
      state.generating = false
    } else {
      void followRender(row)
    }
  }

  async function attachCloudRender({ id, result }: CloudRenderRow): Promise<void> {
    if (!result?.orgFileId || !orgId.value) return void followCloudJob(id)
    const rendered = await renderedInCloud(orgId.value, { ...result, orgFileId: result.orgFileId })
    takeCloudVideo(id, rendered)
  }

  /** A video that comes when another render is on show stays in the list. */
  function takeCloudVideo(jobId: string, rendered: RenderedVideo): void {
    if (state.attachedRenderId !== jobId) return releaseVideo(rendered)
    Object.assign(state, { rendered, progress: 100, progressStage: 'Finished', generating: false })
  }

  /** Shows how a cloud render gets on, as long as it is the one on show. */
  async function followCloudJob(jobId: string, payloadJson: string | null = null): Promise<void> {
    const org = orgId.value
    if (!org) return
    const mine = ++following
    const isOnShow = () => !isOver && following === mine && state.attachedRenderId === jobId
    state.generating = true
    const ended = await followCloudRender(org, jobId, {
      isWanted: isOnShow,
      onProgress(percent, stage) {
        state.progress = Math.max(state.progress, percent)
        if (stage) state.progressStage = stage
      },
    })
    if (ended.end === 'done') takeCloudVideo(jobId, await renderedInCloud(org, ended.job, payloadJson))
    if (isOnShow()) {
      if (ended.end === 'failed') tellFailure(state, notify, ended.message, 'error')
      state.generating = false
    }
    await refreshRenderJobs()
  }

  async function followRender(row: LocalRenderRow): Promise<void> {
    const isOnShow = () => state.attachedRenderId === row.id
    Object.assign(state, { generating: true, renderPaused: row.paused ?? false })
    try {
      const output = await currentEditorShell()?.attachLocalRender?.(onRenderEvent)
      if (!isOnShow()) return
      Object.assign(state, { renderPaused: false, pauseInfo: null, remainingMs: undefined })
      if (!output) reset()
      else if (!output.idle) {
        state.rendered = renderedOf(output)
        state.progress = 100
        notify('Rendered on this device')
      }
    } catch (error) {
      if (!isOnShow()) return
      state.failure = messageOf(error, 'The render failed')
    } finally {
      if (isOnShow()) state.generating = false
      await refreshRenderJobs()
    }
  }

  /** Brings the selected render, else the current export, back into the dialog. */
  async function restoreRender(): Promise<void> {
    session.minimized.value = false
    const row = selected.value
    // What is still being prepared has no row yet, and another render in its place would end it.
    const isPreparing = state.generating && !state.attachedRenderId
    if (row && row.id !== state.attachedRenderId && !isPreparing) await attachRenderJob(row)
    if (state.heldPayload || state.attachedRenderId) state.exportDialogOpen = true
  }

  // ---- Being done with one ----

  async function acknowledge(
    { id, kind }: Pick<RenderQueueRow, 'id' | 'kind'>,
    what: RenderAcknowledgement,
  ): Promise<void> {
    if (kind === 'local') {
      await currentEditorShell()
        ?.acknowledgeLocalRender?.(id, what)
        .catch(() => undefined)
    } else if (orgId.value) {
      await VideoEditorApi.acknowledgeRenderJob(orgId.value, id)
    }
    setRows(renderRows.value.filter(row => row.id !== id))
  }

  /** The user has the video where they wanted it: nothing reminds them of it any more. */
  async function noteDelivered(): Promise<void> {
    const { rendered, attachedRenderId } = state
    if (!rendered) return
    rendered.isDelivered = true
    if (!attachedRenderId) return
    if (rendered.where === 'local') rendered.savedRenderId = attachedRenderId
    await acknowledge({ id: attachedRenderId, kind: rendered.where }, 'saved')
  }

  // A saved video can be looked at and saved again until another one, or none, takes its place.
  watch(
    () => state.rendered?.savedRenderId,
    (_now, before) => before && void acknowledge({ id: before, kind: 'local' }, 'dismissed'),
  )

  async function dismissRenderJob(row: RenderQueueRow): Promise<void> {
    await acknowledge(row, 'dismissed')
    if (state.attachedRenderId !== row.id) return
    Object.assign(state, { attachedRenderId: null, renderTitle: null })
    reset()
  }

  return {
    renderRows,
    selectedRow,
    selected,
    hasSomethingToShow,
    refreshRenderJobs,
    attachOwnRender,
    followCloudJob,
    restoreRender,
    noteDelivered,
    dismissRenderJob,
  }
}

export type RenderList = ReturnType<typeof useRenderList>

import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { RenderEvent } from '../../../bridge/localRender'
import { currentEditorShell } from '../../services/editorShell'
import type { EditorSession } from '../../services/project/useEditorSession'
import type { Notify } from '../../workspace/editorToast'
import { renderedOf, type RenderState } from './renderState'
import {
  clampRowIndex,
  localJobQueueRows,
  mergeRenderRows,
  renderListPollDelay,
  type LocalRenderRow,
  type RenderQueueRow,
} from './renderRows'

interface Wiring {
  state: RenderState
  session: EditorSession
  notify: Notify
  onRenderEvent: (event: RenderEvent) => void
  /** Shows no render any more. */
  reset: () => void
}

/** The renders that outlive the dialog, and the way back to them. */
export function useRenderList({ state, session, notify, onRenderEvent, reset }: Wiring) {
  const renderRows = shallowRef<RenderQueueRow[]>([])
  const selectedRow = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOver = false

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

  async function refreshRenderJobs(): Promise<void> {
    clearTimeout(timer)
    const rows = localJobQueueRows(await askStatus())
    if (isOver) return
    setRows(mergeRenderRows(renderRows.value, rows, 'local'))
    const isListed = renderRows.value.some(({ id }) => id === state.attachedRenderId)
    if (!isListed && !state.generating) state.attachedRenderId = null
    clearTimeout(timer)
    timer = setTimeout(() => void refreshRenderJobs(), renderListPollDelay(renderRows.value))
  }
  void refreshRenderJobs()
  onScopeDispose(() => {
    isOver = true
    clearTimeout(timer)
  })

  /** The render that this window started is the one on show. */
  async function attachOwnRender(): Promise<void> {
    state.attachedRenderId = (await askStatus())?.id ?? null
  }

  // ---- Showing another render ----

  async function attachRenderJob(row: LocalRenderRow): Promise<void> {
    if (state.attachedRenderId && state.attachedRenderId !== row.id) reset()
    Object.assign(state, {
      ...{ attachedRenderId: row.id, renderTitle: row.name, renderWhere: row.kind, canMinimize: true },
      ...{ generateStartedAt: row.startedAt || Date.now(), progress: row.progress, progressStage: row.stage },
    })
    if (row.result) {
      state.rendered = renderedOf(row.result)
      state.generating = false
    } else {
      void followRender(row)
    }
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
      state.failure = (error instanceof Error && error.message) || 'The render failed'
    } finally {
      if (isOnShow()) state.generating = false
      await refreshRenderJobs()
    }
  }

  /** Brings the selected render, else the current export, back into the dialog. */
  async function restoreRender(): Promise<void> {
    session.minimized.value = false
    const row = selected.value
    if (row?.kind === 'local' && row.id !== state.attachedRenderId) await attachRenderJob(row)
    if (state.heldPayload || state.attachedRenderId) state.exportDialogOpen = true
  }

  // ---- Being done with one ----

  async function acknowledge(id: string): Promise<void> {
    await currentEditorShell()
      ?.acknowledgeLocalRender?.(id)
      .catch(() => undefined)
    setRows(renderRows.value.filter(row => row.id !== id))
  }

  const acknowledgeAttached = async () => {
    if (state.attachedRenderId) await acknowledge(state.attachedRenderId)
  }

  async function dismissRenderJob(row: RenderQueueRow): Promise<void> {
    await acknowledge(row.id)
    if (state.attachedRenderId !== row.id) return
    Object.assign(state, { attachedRenderId: null, renderTitle: null })
    reset()
  }

  return {
    ...{ renderRows, selectedRow, selected, hasSomethingToShow },
    ...{ refreshRenderJobs, attachOwnRender, restoreRender, acknowledgeAttached, dismissRenderJob },
  }
}

export type RenderList = ReturnType<typeof useRenderList>

import { shallowRef } from 'vue'
import type { PendingRender, RenderEvent } from '../../../bridge/localRender'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import type { EditorSession } from '../../services/project/useEditorSession'
import type { Notify } from '../../workspace/editorToast'
import { renderedOf, type RenderState } from './renderState'
import { saveVideoToDevice } from './saveToDevice'
import type { RenderList } from './useRenderList'

interface Wiring {
  state: RenderState
  session: EditorSession
  notify: Notify
  onRenderEvent: (event: RenderEvent) => void
  list: RenderList
}

/** The offer to finish a render that the last run of the application left unfinished. */
export function useInterruptedExport({ state, session, notify, onRenderEvent, list }: Wiring) {
  const pendingRender = shallowRef<PendingRender | null>(null)

  async function loadPendingRender(): Promise<void> {
    const pending = await currentEditorShell()
      ?.pendingLocalRender?.()
      .catch(() => null)
    pendingRender.value = pending ?? null
  }
  void loadPendingRender()

  function discardPendingRender(): void {
    pendingRender.value = null
    currentEditorShell()
      ?.discardPendingLocalRender?.()
      .catch(() => undefined)
  }

  async function resumeInterruptedExport(): Promise<void> {
    const resume = currentEditorShell()?.resumePendingLocalRender
    const pending = pendingRender.value
    if (!resume || !pending) return
    pendingRender.value = null
    Object.assign(state, {
      generating: true,
      renderWhere: 'local',
      progress: pending.percent,
      renderTitle: pending.outputName,
      progressStage: 'Resuming your export',
      generateStartedAt: Date.now(),
      canMinimize: true,
    })
    session.minimized.value = true
    try {
      const output = await resume(event => {
        if (!state.attachedRenderId) void list.attachOwnRender()
        onRenderEvent(event)
      })
      if (!output) return
      state.progress = 100
      state.rendered = renderedOf(output)
      const { extension } = state.rendered
      const name = `${pending.outputName || 'export'}.${extension}`
      const { status } = await saveVideoToDevice(output.previewUrl, name, extension)
      if (status === 'saved') {
        await list.noteDelivered()
        notify('Your export finished and was saved')
      }
      if (status === 'failed') notify('The export finished, but saving it failed', 'warning')
    } catch (error) {
      state.failure = `Could not finish the interrupted export: ${messageOf(error, 'unknown')}`
      notify(state.failure, 'error')
    } finally {
      Object.assign(state, {
        generating: false,
        renderPaused: false,
        pauseInfo: null,
        remainingMs: undefined,
      })
      session.minimized.value = false
      await list.refreshRenderJobs()
    }
  }

  return { pendingRender, discardPendingRender, resumeInterruptedExport }
}

/*
 * Subscribes to the realtime channel of the project being edited and passes on two kinds of news:
 * this device lost its lease, or another client saved. The subscription follows the project, and a
 * reconnect is treated like a save elsewhere.
 */
import { watch } from 'vue'
import { getClientId } from '../../services/clientId'
import { useEditorSession } from '../../services/project/useEditorSession'
import { useRealtimeChannel } from '../realtime'
import type { ProjectSaving } from './useProjectSaving'

interface ProjectMessage {
  type?: string
  data?: { takenFrom?: string; by?: { deviceLabel?: string }; clientId?: string }
}

/** Hears what other devices do with the open project. */
export function useProjectChannel(saving: ProjectSaving, onSavedElsewhere: () => void): void {
  const session = useEditorSession()
  const { subscribe, onReconnect } = useRealtimeChannel()

  function hear(message: unknown): void {
    const { type, data = {} } = (message ?? {}) as ProjectMessage
    if (type === 'video-project:lease-taken' && data.takenFrom === getClientId()) {
      void session.noteTakenOver(data.by)
    }
    // The client's own saves are skipped; a message without a client id counts as coming from
    // elsewhere.
    if (type === 'video-project:saved' && data.clientId !== getClientId()) onSavedElsewhere()
  }

  const channel = () => {
    const fileId = session.projectFileId.value
    // Null while nothing is edited, the workspace is unknown or the project has no file yet, which
    // ends the subscription.
    return saving.isEdited() && saving.workspace.value && fileId
      ? `org/${saving.workspace.value}/video-project/${fileId}`
      : null
  }
  watch(
    channel,
    (name, _, onCleanup) => {
      if (!name) return
      const stops = [subscribe(name, hear), onReconnect(onSavedElsewhere)] // news may have been missed
      onCleanup(() => stops.forEach(stop => stop()))
    },
    { immediate: true },
  )
}

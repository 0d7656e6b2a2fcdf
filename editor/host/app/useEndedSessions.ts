import { watch } from 'vue'
import { useEditorAuth } from '../../services/accountSession'
import { ApiHandler } from '../../services/apiHandler'
import { useRealtimeChannel } from '../realtime'

/** A device that was signed out from another one notices at once: its next question is refused. */
export function useEndedSessions(): void {
  const { step, user } = useEditorAuth()
  const { subscribe } = useRealtimeChannel()
  watch(
    () => (step.value === 'ready' ? user.value?.id : undefined),
    (person, _, onCleanup) => {
      if (person)
        onCleanup(subscribe(`account/${person}/sessions`, () => void ApiHandler.get('/account/profile')))
    },
    { immediate: true },
  )
}

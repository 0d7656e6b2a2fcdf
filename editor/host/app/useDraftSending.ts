import { onScopeDispose, watch, type Ref } from 'vue'
import { sendDrafts } from '../../services/project/drafts'
import { deleteLandedDrafts } from '../../services/project/firstSaves'
import { useProjectLibrary } from '../../services/project/library/useProjectLibrary'
import { useEditorSession } from '../../services/project/useEditorSession'
import { useActiveOrg } from '../../services/sharedState'

const againAfterMs = 30_000

/** What was begun without a connection reaches the cloud by itself, whether or not it is open. */
export function useDraftSending(isReady: Readonly<Ref<boolean>>): void {
  const { project, open, flushSave, serverBehindSince, filesChangedSignal } = useEditorSession()
  const { ensureRoot, offline } = useProjectLibrary()
  const { orgId } = useActiveOrg()
  let timer: ReturnType<typeof setTimeout> | undefined
  let isSending = false
  let isAskedAgain = false

  async function send(): Promise<void> {
    clearTimeout(timer)
    if (!isReady.value || !orgId.value) return
    if (!open.value) await flushSave(orgId.value) // the one that was closed last is still its saver's
    const hasDeleted = await deleteLandedDrafts(orgId.value)
    const { sent, left } = await sendDrafts(orgId.value, ensureRoot)
    if (sent > 0 || hasDeleted) filesChangedSignal.value++
    if (left > 0) timer = setTimeout(sendNow, againAfterMs)
  }
  async function sendNow(): Promise<void> {
    isAskedAgain = isSending
    if (isSending) return
    isSending = true
    await send().finally(() => (isSending = false))
    if (isAskedAgain) await sendNow()
  }

  // When somebody comes in, a project is left, or the cloud answers again
  watch([isReady, orgId, project, serverBehindSince, offline], sendNow, { immediate: true })
  window.addEventListener('online', sendNow)
  onScopeDispose(() => {
    clearTimeout(timer)
    window.removeEventListener('online', sendNow)
  })
}

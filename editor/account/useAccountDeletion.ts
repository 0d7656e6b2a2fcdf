/*
 * Guards the deletion behind a typed proof, then runs it in a fixed order: request, callback,
 * sign-out, removal of local traces. A refusal by the server stops the chain before anything local
 * changes.
 */
import { computed, ref } from 'vue'
import type { AccountActions } from './accountActions'
import { findAccountTraces } from '../services/accountTraces'
import { useEditorAuth } from '../services/accountSession'
import { AccountApi } from './accountApi'
import type { OwnProfile } from './useOwnProfile'

export type AccountDeletion = ReturnType<typeof useAccountDeletion>

/** Deletes the account once its owner has typed the password, or the address where there is no password. */
export function useAccountDeletion(actions: AccountActions, { user }: OwnProfile, onDeleted: () => void) {
  const isConfirming = ref(false)
  const typed = ref('')
  // Only an explicit false means no password; while the profile is unknown, one is asked for.
  const hasPassword = computed(() => user.value?.hasPassword !== false)
  const isReady = computed(() =>
    hasPassword.value ? typed.value !== '' : typed.value.trim() === user.value?.email,
  )

  function close() {
    isConfirming.value = false
    typed.value = ''
  }

  async function remove() {
    // Checked here too, so that a second call during a running deletion sends nothing.
    if (!isReady.value || actions.busy.delete) return
    await actions.during('delete', removeEverywhere(hasPassword.value ? typed.value : ''))
  }

  async function removeEverywhere(password: string) {
    // Looked up before the account and session go, but carried out last, after the sign-out has
    // closed the project.
    const removeTraces = findAccountTraces()
    const answer = await AccountApi.deleteAccount({ password })
    if (answer.error) return actions.refuse(answer, 'Could not delete the account.')
    onDeleted()
    await useEditorAuth().signOutForGood() // closes the open project, which would be kept again
    await removeTraces()
  }

  return { isConfirming, typed, hasPassword, isReady, close, remove }
}

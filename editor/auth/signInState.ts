import { computed } from 'vue'
import { useEditorAuth } from '../services/accountSession'
import { requireEditorShell } from '../services/editorShell'

/** Whether people sign in here at all, and whether there is someone to work for. */
export function useSignInState() {
  const { auth } = requireEditorShell().connection
  /** Null where the host keeps the session. */
  const signIn = auth === undefined || auth === 'token' ? null : auth
  const { step, reauth, user } = useEditorAuth()
  /** An expired session is renewed over the open work. */
  const isReady = computed(() => !signIn || step.value === 'ready' || reauth.value !== null)
  /** Whose work is on screen. */
  const person = computed(() => (reauth.value ?? user.value)?.email ?? undefined)
  return { signIn, isReady, person }
}

import { ref } from 'vue'
import { useEditorAuth } from '../services/accountSession'

const isAsking = ref(false)

/** Signs out, after offering a password to who has none and could be kept out by nobody else's. */
export function useSignOut() {
  const { user, signOut } = useEditorAuth()
  return {
    isAsking,
    async requestSignOut(): Promise<void> {
      if (user.value?.hasPassword === false) isAsking.value = true
      else await signOut()
    },
  }
}

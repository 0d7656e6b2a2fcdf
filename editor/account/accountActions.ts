import { reactive, ref } from 'vue'
import type { ApiResponse } from '../services/apiResponse'

interface AccountMessage {
  kind: 'success' | 'error' | 'info'
  text: string
}

export type AccountActions = ReturnType<typeof useAccountActions>

/** What all tabs of the account dialog share: one message line, and which groups of buttons are waiting. */
export function useAccountActions() {
  const message = ref<AccountMessage | null>(null)
  const busy = reactive({
    profile: false,
    password: false,
    avatar: false,
    sessions: false,
    mfa: false,
    delete: false,
  })

  const say = (kind: AccountMessage['kind'], text: string) => void (message.value = { kind, text })

  return {
    message,
    busy,
    say,

    async during<T>(group: keyof typeof busy, work: Promise<T>): Promise<T> {
      busy[group] = true
      try {
        return await work
      } finally {
        busy[group] = false
      }
    },

    /** Shows why an answer is no good; the fallback serves where the server gave no reason. */
    refuse: (answer: ApiResponse<unknown>, fallback: string) =>
      say('error', errorText(answer.error, fallback)),
  }
}

/** Servers tell a failure as a sentence, as a list of failures, or as a record with a message. */
export function errorText(error: unknown, fallback: string): string {
  if (typeof error === 'string') return error || fallback
  const { errors, message } = (error ?? {}) as { errors?: { message?: string }[]; message?: string }
  return errors?.[0]?.message || message || fallback
}

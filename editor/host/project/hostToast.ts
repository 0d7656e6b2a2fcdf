import { onScopeDispose, shallowRef } from 'vue'
import type { ToastTone } from '../../workspace/editorToast'

const shownMs = 4000

export type Notify = (text: string, tone?: ToastTone) => void

/** The host's one line of news; a new one takes the place of the old. */
export function useHostToast() {
  const toast = shallowRef<{ text: string; tone: ToastTone } | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  const notify: Notify = (text, tone = 'success') => {
    clearTimeout(timer)
    toast.value = { text, tone }
    timer = setTimeout(() => (toast.value = null), shownMs)
  }
  onScopeDispose(() => clearTimeout(timer))
  return { toast, notify }
}

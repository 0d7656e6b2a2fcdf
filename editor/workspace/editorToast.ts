import { onScopeDispose, shallowRef } from 'vue'

export type ToastTone = 'success' | 'info' | 'warning' | 'error'

export type Notify = (text: string, tone?: ToastTone) => void

export type EditorToast = ReturnType<typeof createEditorToast>

/** One line of news; the newest takes the place of the one before. */
export function createEditorToast(shownMs = 2500) {
  const toast = shallowRef<{ text: string; tone: ToastTone } | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined

  function hideToast(): void {
    clearTimeout(timer)
    toast.value = null
  }
  onScopeDispose(hideToast, true)
  return {
    toast,
    /** Replaces the message on screen. */
    showEditorToast(text: string, tone: ToastTone = 'success'): void {
      clearTimeout(timer)
      toast.value = { text, tone }
      timer = setTimeout(hideToast, shownMs)
    },
  }
}

import { shallowRef } from 'vue'

export type ToastTone = 'success' | 'info' | 'warning' | 'error'

const SHOWN_MS = 2500

export type EditorToast = ReturnType<typeof createEditorToast>

/** The one line at the bottom of the editor in which its actions report. */
export function createEditorToast() {
  const toast = shallowRef<{ text: string; tone: ToastTone } | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined

  function hideToast(): void {
    clearTimeout(timer)
    toast.value = null
  }
  return {
    toast,
    hideToast,
    /** Replaces the message on screen. */
    showEditorToast(text: string, tone: ToastTone = 'success'): void {
      clearTimeout(timer)
      toast.value = { text, tone }
      timer = setTimeout(hideToast, SHOWN_MS)
    },
  }
}

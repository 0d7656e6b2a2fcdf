import { confirm } from '../platform/dialogs'
import type { AppWindow } from '../platform/types'

/** Whoever looks at a window that does nothing can end it, though its own close button may be dead. */
export async function offerToClose(window: AppWindow, over: AbortSignal): Promise<void> {
  const wantsToClose = await confirm({
    title: 'Tovu-Mallo is not responding',
    text: 'This window has been busy for a while. You can wait for it or close it. Your project is saved up to the last moment.',
    yes: 'Close the window',
    no: 'Wait',
    over,
  }).catch(() => false) // there is no program that could ask
  if (wantsToClose && !window.closed) await window.close()
}

import { onScopeDispose } from 'vue'

interface Follower {
  move(event: PointerEvent): void
  release?(): void
}

/**
 * Follows the pointer from a press to its release, in the window that shows the panel at that moment: a detached
 * panel lives in a window of its own.
 */
export function useDrag(currentWindow: () => Window) {
  let stop: (() => void) | undefined
  onScopeDispose(() => stop?.())

  return function follow({ move, release }: Follower): void {
    stop?.()
    const view = currentWindow()
    const end = () => {
      stop = undefined
      view.removeEventListener('pointermove', move)
      view.removeEventListener('pointerup', end)
      view.removeEventListener('pointercancel', end)
      release?.()
    }
    stop = end
    view.addEventListener('pointermove', move)
    view.addEventListener('pointerup', end)
    view.addEventListener('pointercancel', end)
  }
}

import { onScopeDispose } from 'vue'

interface PointerFollower {
  move(event: PointerEvent): void
  release?(event: PointerEvent): void
  /** Runs last, also when the panel goes away before the pointer is released. */
  finish?(): void
}

export type FollowPointer = (follower: PointerFollower) => () => void

/**
 * Follows the pointer from a press to its release, in the window that shows the panel at that moment: a detached
 * one lives in a window of its own.
 */
export function usePointer(currentWindow: () => Window): FollowPointer {
  const stops = new Set<() => void>()
  onScopeDispose(() => stops.forEach(stop => stop()))

  return function follow({ move, release, finish }) {
    const view = currentWindow()
    function stop() {
      if (!stops.delete(stop)) return
      view.removeEventListener('pointermove', move)
      view.removeEventListener('pointerup', end)
      view.removeEventListener('pointercancel', end)
      finish?.()
    }
    function end(event: PointerEvent) {
      try {
        release?.(event)
      } finally {
        stop()
      }
    }
    stops.add(stop)
    view.addEventListener('pointermove', move)
    view.addEventListener('pointerup', end)
    view.addEventListener('pointercancel', end)
    return stop
  }
}

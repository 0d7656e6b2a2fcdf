import { usePointer } from '../../services/usePointer'

interface Drag {
  move(event: PointerEvent): void
  /** Runs last, also when the panel goes away before the pointer is released. */
  release?(): void
}

/** Follows one pointer at a time: a new drag ends the one before. */
export function useDrag(currentWindow: () => Window) {
  const follow = usePointer(currentWindow)
  let stop: (() => void) | undefined

  return function drag({ move, release }: Drag): void {
    stop?.()
    stop = follow({ move, finish: release })
  }
}

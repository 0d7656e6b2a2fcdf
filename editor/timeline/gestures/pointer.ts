import type { CompositionStore } from '../../model/store'
import type { FollowPointer } from '../../services/usePointer'

/** A press turns into a drag after this much travel, in pixels. */
export const DRAG_THRESHOLD = 5

export interface Travel {
  dx: number
  dy: number
}

interface LiveDrag {
  /** The direction of travel that counts as a drag, and how much of it. */
  axis?: 'x' | 'y'
  threshold?: number
  start?(): void
  move(travel: Travel, event: PointerEvent): void
  /** The pointer was released before the drag began. */
  click?(): void
  finish?(): void
}

/** For drags that write to the composition as they go: all that one of them changes is one undo step. */
export function liveDrag(follow: FollowPointer, comp: CompositionStore) {
  return function drag(press: PointerEvent, drag: LiveDrag): void {
    const { axis = 'x', threshold = DRAG_THRESHOLD } = drag
    let moved = false
    follow({
      move(event) {
        const travel = { dx: event.clientX - press.clientX, dy: event.clientY - press.clientY }
        if (!moved) {
          if (Math.abs(axis === 'x' ? travel.dx : travel.dy) < threshold) return
          moved = true
          comp.beginGesture()
          drag.start?.()
        }
        drag.move(travel, event)
      },
      release() {
        if (!moved) drag.click?.()
      },
      finish() {
        if (moved) comp.endGesture()
        drag.finish?.()
      },
    })
  }
}

/**
 * The press is dealt with here: neither the clip nor the lane beneath takes it. Its default stays, since menus
 * elsewhere in the page close on the mouse events that follow.
 */
export function takePress(event: PointerEvent): void {
  event.stopPropagation()
}

export function takeKey(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

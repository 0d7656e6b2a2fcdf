/** Left free between the edges of a window and what opens in it. */
export const WINDOW_MARGIN = 8

/** Where something begins, across or down, so that it lies within its window; its start stays in sight. */
export function keptInWindow(wanted: number, length: number, windowLength: number): string {
  return `${Math.max(WINDOW_MARGIN, Math.min(wanted, windowLength - length - WINDOW_MARGIN))}px`
}

export interface MenuPlace {
  x: number
  y: number
  /** The menu ends at `y` in place of beginning there. */
  isAbove?: boolean
}

/** Whether a context menu was asked for by the menu key. A Mac's Control key turns a click into a right click. */
export const isByKey = ({ button, ctrlKey }: MouseEvent) => button !== 2 && !ctrlKey

/** Where the menu for an event opens: at the pointer, or under the element that a key was pressed on. */
export function menuPlace(event: MouseEvent | KeyboardEvent): MenuPlace {
  if ('clientX' in event && (event.clientX !== 0 || event.clientY !== 0)) {
    return { x: event.clientX, y: event.clientY }
  }
  const element = event.target as Element | null
  const box = element?.getBoundingClientRect()
  return { x: box?.left ?? 0, y: box?.bottom ?? 0 }
}

/** Over the button that was pressed, where little room is left under it. */
export function placeAbove({ currentTarget }: Event): MenuPlace {
  const { left, top } = (currentTarget as Element).getBoundingClientRect()
  return { x: left, y: top - 4, isAbove: true }
}

/** Under the button that was pressed, as menus of a toolbar open. */
export function placeBelow({ currentTarget }: Event): MenuPlace {
  const { left, bottom } = (currentTarget as Element).getBoundingClientRect()
  return { x: left, y: bottom + 4 }
}

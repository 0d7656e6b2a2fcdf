export interface MenuPlace {
  x: number
  y: number
}

/** Where the menu for an event opens: at the pointer, or under the element that a key was pressed on. */
export function menuPlace(event: MouseEvent | KeyboardEvent): MenuPlace {
  if ('clientX' in event && (event.clientX !== 0 || event.clientY !== 0)) {
    return { x: event.clientX, y: event.clientY }
  }
  const element = event.target as Element | null
  const box = element?.getBoundingClientRect()
  return { x: box?.left ?? 0, y: box?.bottom ?? 0 }
}

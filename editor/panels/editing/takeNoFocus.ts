/**
 * For a press of the mouse on something that uses the arrow keys itself: they go on moving the playhead, and whatever
 * was being written elsewhere is done.
 */
export function takeNoFocus(press: MouseEvent): void {
  press.preventDefault()
  const focused = (press.target as Element).ownerDocument.activeElement as HTMLElement | null
  focused?.blur()
}

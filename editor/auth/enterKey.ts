/**
 * Listeners that act when Enter is released where it was pressed. A press that opened the view, or moved the focus
 * here, is not meant for the field that happens to have the focus at its release.
 */
export function onEnter(act: () => void) {
  let isPressed = false
  return {
    keydown(event: KeyboardEvent) {
      if (event.key === 'Enter') isPressed = !event.isComposing
    },
    keyup(event: KeyboardEvent) {
      if (event.key !== 'Enter' || !isPressed) return
      isPressed = false
      act()
    },
  }
}

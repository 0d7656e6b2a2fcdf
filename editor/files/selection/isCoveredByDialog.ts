/** Whether a dialog lies above an element. One that holds the element, or lies below such a one, doesn't. */
export function isCoveredByDialog(element: HTMLElement | null): boolean {
  const open = [...document.querySelectorAll<HTMLElement>('.v-dialog.v-overlay--active')]
  const topmost = open.toSorted((first, second) => layerOf(second) - layerOf(first))[0]
  return topmost !== undefined && !topmost.contains(element)
}

const layerOf = ({ style }: HTMLElement) => Number(style.zIndex) || 0

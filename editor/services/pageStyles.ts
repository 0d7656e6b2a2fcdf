const isStyle = (node: Node) => node instanceof Element && node.matches('style, link[rel~="stylesheet"]')

export function copyPageStyles(view: Window): void {
  for (const style of document.querySelectorAll('style, link[rel~="stylesheet"]')) addCopy(view, style)
}

/** Else the taskbar shows a globe. */
export function copyPageIcon(view: Window): void {
  const icon = document.querySelector('link[rel="icon"]')
  if (icon) addCopy(view, icon)
}

const addCopy = (view: Window, node: Node) => view.document.head.append(view.document.importNode(node, true))

/** Gives styles that the page loads later to the panels' windows too. Answers how to stop. */
export function mirrorPageStyles(windows: () => Iterable<Window>): () => void {
  const observer = new MutationObserver(changes => {
    for (const style of changes.flatMap(({ addedNodes }) => [...addedNodes]).filter(isStyle)) {
      for (const view of windows()) if (!view.closed) addCopy(view, style)
    }
  })
  observer.observe(document.head, { childList: true })
  return () => observer.disconnect()
}

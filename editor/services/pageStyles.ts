const isStyle = (node: Node) => node instanceof Element && node.matches('style, link[rel~="stylesheet"]')

export function copyPageStyles(view: Window): void {
  for (const style of document.querySelectorAll('style, link[rel~="stylesheet"]')) addCopy(view, style)
}

const addCopy = (view: Window, style: Node) =>
  view.document.head.append(view.document.importNode(style, true))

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

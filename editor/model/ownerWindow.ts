/** The window that shows an element: not the page's own while its panel is detached. */
export function ownerWindowOf(element: Element | null | undefined): Window & typeof globalThis {
  return element?.ownerDocument.defaultView ?? window
}

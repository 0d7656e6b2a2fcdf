/** A dialog, or the page below all of them. */
const layerOf = (element: Element) => element.closest('.v-overlay') ?? element.ownerDocument.body

/**
 * Keeps the keyboard's place: when a dialog or menu goes and takes the focus with it, the focus returns to where it
 * was in what is then on top. The browser alone would begin at the start of the page.
 */
export function keepFocusPlace(page: Document): void {
  /** What last had the focus in each layer, and its neighbours: a dialog may have deleted it. */
  const places = new WeakMap<Element, (Element | null)[]>()

  page.addEventListener('focusin', ({ target }) => {
    const element = target as Element
    places.set(layerOf(element), [element, element.nextElementSibling, element.previousElementSibling])
  })

  page.addEventListener('focusout', ({ target }) => {
    if (layerOf(target as Element) !== page.body) setTimeout(returnFocus)
  })

  function returnFocus(): void {
    const top = [...page.querySelectorAll('.v-dialog.v-overlay--active')].at(-1) ?? page.body
    const dialog = top.querySelector(':scope > .v-overlay__content')
    for (const place of [...(places.get(top) ?? []), dialog]) {
      if (page.activeElement !== page.body) return
      ;(place as HTMLElement | null)?.focus({ preventScroll: true })
    }
  }
}

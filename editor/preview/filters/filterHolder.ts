import type { PreviewFilter } from '../stageContract'

const SVG = 'http://www.w3.org/2000/svg'

/**
 * Takes over the attributes of an element of the same make. Filters change on most frames, and one that is
 * replaced draws its pictures anew each time.
 */
function takeOver(element: Element, next: Element): boolean {
  if (element.tagName !== next.tagName || element.children.length !== next.children.length) return false
  const pairs = [...element.children].map((child, i) => [child, next.children[i]] as const)
  if (!pairs.every(([child, nextChild]) => nextChild && takeOver(child, nextChild))) return false
  for (const { name, value } of next.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
  for (const name of element.getAttributeNames()) if (!next.hasAttribute(name)) element.removeAttribute(name)
  return true
}

/** Keeps the filter definitions inside an SVG element equal to a list. */
export function createFilterHolder() {
  const installed = new Map<string, { element: Element; markup: string }>()

  return function show(holder: SVGElement, filters: readonly PreviewFilter[]) {
    const wanted = new Set(filters.map(({ id }) => id))
    for (const [id, { element }] of installed) {
      if (wanted.has(id)) continue
      element.remove()
      installed.delete(id)
    }
    for (const { id, markup } of filters) {
      const current = installed.get(id)
      if (current?.markup === markup) continue
      const group = holder.ownerDocument.createElementNS(SVG, 'g')
      group.innerHTML = markup
      const next = group.firstElementChild
      if (!next) continue
      if (current && takeOver(current.element, next)) {
        current.markup = markup
        continue
      }
      if (current) current.element.replaceWith(next)
      else holder.append(next)
      installed.set(id, { element: next, markup })
    }
  }
}

import { installSvgFilter } from '../drawing/canvasFilters'

/** Attributes that are lengths in pixels of the stage. */
const LENGTHS = ['x', 'y', 'width', 'height', 'dx', 'dy', 'radius', 'stdDeviation', 'scale']

const pictures = new Map<string, HTMLImageElement>()

/** Filters draw their pictures only once these have loaded. */
function isLoaded(address: string): boolean {
  const known = pictures.get(address)
  if (known) return known.complete
  const picture = new Image()
  picture.src = address
  pictures.set(address, picture)
  return picture.complete
}

function scaled(filter: Element, scale: number): Element {
  const copy = filter.cloneNode(true) as Element
  if (copy.getAttribute('primitiveUnits') === 'objectBoundingBox') return copy
  for (const part of copy.querySelectorAll('*')) {
    for (const name of LENGTHS) {
      const value = part.getAttribute(name)
      if (!value || value.includes('%')) continue
      part.setAttribute(
        name,
        value
          .split(/[\s,]+/)
          .map(length => String(Number(length) * scale))
          .join(' '),
      )
    }
    const frequency = part.getAttribute('baseFrequency')
    if (frequency) part.setAttribute('baseFrequency', String(Number(frequency) / scale))
  }
  return copy
}

/**
 * The filter of an element for a canvas on which a pixel of the stage takes `scale` pixels. Running effects of titles
 * and shapes are left out: captures draw those themselves. Null while a picture that it needs still loads.
 */
export function captureFilter(stage: HTMLElement, filter: string, scale: number): string | null {
  let isComplete = true
  const references = [...filter.matchAll(/url\("?#([^")]+)"?\)/g)].flatMap(([, id = '']) => {
    const element = id.startsWith('epvtfx-') ? null : stage.querySelector(`[id="${id}"]`)
    if (!element) return []
    const copy = scaled(element, scale)
    const name = `capture-${id}`
    copy.id = name
    for (const image of copy.querySelectorAll('feImage')) {
      if (!isLoaded(image.getAttribute('href') ?? '')) isComplete = false
    }
    installSvgFilter(stage.ownerDocument, name, new XMLSerializer().serializeToString(copy))
    return [`url(#${name})`]
  })
  return isComplete ? references.join(' ') : null
}

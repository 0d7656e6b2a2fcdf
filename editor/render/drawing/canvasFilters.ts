import type { LayerEffects } from '../../model/types'
import { effectsSvgFilter, type EffectsPart } from './effectsFilter'

/** A canvas takes SVG filters only from its document, so they live in a hidden element there. */

const SVG = 'http://www.w3.org/2000/svg'
const HOLDER_ID = 'tovu-canvas-filters'

const markupOf = new WeakMap<Element, string>()

function holderOf(page: Document): Element {
  const found = page.getElementById(HOLDER_ID)
  if (found) return found
  const holder = page.createElementNS(SVG, 'svg')
  holder.id = HOLDER_ID
  holder.setAttribute('width', '0')
  holder.setAttribute('height', '0')
  holder.setAttribute('aria-hidden', 'true')
  holder.setAttribute('style', 'position:absolute;width:0;height:0;overflow:hidden;pointer-events:none')
  page.body.append(holder)
  return holder
}

const filterIn = (holder: Element, id: string) => [...holder.children].find(filter => filter.id === id)

/** Makes a filter usable as `url(#id)` on canvases of that document. */
export function installSvgFilter(page: Document, id: string, markup: string): void {
  const holder = holderOf(page)
  const installed = filterIn(holder, id)
  if (installed && markupOf.get(installed) === markup) return
  installed?.remove()

  const group = page.createElementNS(SVG, 'g')
  group.innerHTML = markup
  const filter = group.firstElementChild
  if (!filter) return
  markupOf.set(filter, markup)
  holder.append(filter)
}

export function removeSvgFilter(page: Document, id: string): void {
  const holder = page.getElementById(HOLDER_ID)
  if (holder) filterIn(holder, id)?.remove()
}

/** A copy of a canvas with its shadows and glows, or only a part of those. The canvas needs `effectsMargin` around its content. */
export function applyEffectsFilter(
  page: Document,
  canvas: HTMLCanvasElement,
  effects: LayerEffects,
  unitPx: number,
  id: string,
  part?: EffectsPart,
): HTMLCanvasElement {
  installSvgFilter(page, id, effectsSvgFilter(id, effects, unitPx, part))
  const filtered = page.createElement('canvas')
  filtered.width = canvas.width
  filtered.height = canvas.height
  const context = filtered.getContext('2d')
  if (context) {
    context.filter = `url(#${CSS.escape(id)})`
    context.drawImage(canvas, 0, 0)
    context.filter = 'none'
  }
  return filtered
}

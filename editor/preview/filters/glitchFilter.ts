import { filterElement } from './filterMarkup'
import { glitchMapUrl, splitColors } from './glitchMap'

const OPAQUE = '1 0 0 0 0 0 1 0 0 0 0 0 1 0 0 0 0 0 0 1'

/**
 * The glitch of a whole picture: bands are shoved sideways and the colours come apart. What of it can be seen through
 * stays where it was, so all of this is done with opaque colours.
 */
export function glitchFilter(
  id: string,
  level: number,
  clockMs: number,
  width: number,
  height: number,
): string {
  const w = Math.max(1, width)
  const h = Math.max(1, height)
  const bandHeight = Math.max(4, h / 24)
  const bands = Math.ceil(h / bandHeight)
  const reach = (0.06 * w * level) / w
  const split = Math.max(1, 0.006 * w * level) / w
  const box = { x: '0', y: '0', width: '1', height: '1' }
  const units = { filterUnits: 'objectBoundingBox', primitiveUnits: 'objectBoundingBox' }
  const map =
    `<feImage href="${glitchMapUrl(bands, bandHeight, clockMs)}" x="0" y="0" width="1" ` +
    `height="${((bands * bandHeight) / h).toFixed(3)}" preserveAspectRatio="none" result="map"/>`
  const solid = `<feColorMatrix in="SourceGraphic" type="matrix" values="${OPAQUE}" result="solid"/>`
  const shove =
    `<feDisplacementMap in="solid" in2="map" scale="${reach.toFixed(3)}" ` +
    'xChannelSelector="R" yChannelSelector="G" result="shoved"/>'
  const fillEdges = '<feComposite in="out" in2="solid" operator="over" result="filled"/>'
  const cutOut = '<feComposite in="filled" in2="SourceGraphic" operator="in"/>'
  return filterElement(
    id,
    { ...units, ...box },
    map + solid + shove + splitColors('shoved', split.toFixed(3), 'c', 'out') + fillEdges + cutOut,
  )
}

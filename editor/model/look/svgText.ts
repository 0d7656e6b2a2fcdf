import { clamp, num, roundTo } from '../numbers'
import { parseColor } from './color'

/** A number in SVG markup: at most three decimals, in its shortest form. */
export function svgNumber(value: number): string {
  return num(roundTo(value, 3))
}

/** One flood element in a colour, for filters that shade a silhouette. */
export function floodPrimitive(color: string, opacity: number, result: string): string {
  const [r, g, b, a] = parseColor(color)
  const alpha = num(clamp(opacity, 0, 1) * a, 4)
  return `<feFlood flood-color="rgb(${num(r)},${num(g)},${num(b)})" flood-opacity="${alpha}" result="${result}"/>`
}

/** Filters take pictures only inline; the texts are our own and plain ASCII. */
export function svgDataUrl(svg: string): string {
  return `data:image/svg+xml;base64,${btoa(svg)}`
}

import { svgDataUrl } from '../../model/look/svgText'
import { times } from '../../model/numbers'

const STEPS_PER_SECOND = 18

/** Which way the bands of a picture are shoved, in red: 128 is not at all. Green keeps them at their height. */
export function glitchMapUrl(bands: number, bandHeight: number, clockMs: number): string {
  const step = Math.floor((clockMs / 1000) * STEPS_PER_SECOND)
  const rows = times(bands, band => {
    const red = Math.round(128 + 127 * Math.sin(band * 12.9898 + step * 4.1414))
    return `<rect y="${band}" width="1" height="1" fill="rgb(${red},128,0)"/>`
  })
  // In the size at which it is used: scaling it up would blur the bands into waves.
  const size = `width="4" height="${Math.round(bands * bandHeight)}" viewBox="0 0 1 ${bands}"`
  return svgDataUrl(
    `<svg xmlns="http://www.w3.org/2000/svg" ${size} preserveAspectRatio="none" shape-rendering="crispEdges">` +
      `${rows.join('')}</svg>`,
  )
}

const RED = '1 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 1 0'
const GREEN = '0 0 0 0 0 0 1 0 0 0 0 0 0 0 0 0 0 0 1 0'
const BLUE = '0 0 0 0 0 0 0 0 0 0 0 0 1 0 0 0 0 0 1 0'

/**
 * Pulls red to the left and blue to the right; `split` is in the filter's units. Names of results begin with
 * `name`.
 */
export function splitColors(input: string, split: string, name: string, result: string): string {
  const only = (channel: string, values: string) =>
    `<feColorMatrix in="${input}" type="matrix" values="${values}" result="${name}${channel}"/>`
  const shifted = (channel: string, dx: string) =>
    `<feOffset in="${name}${channel}" dx="${dx}" dy="0" result="${name}${channel}o"/>`
  const screened = (a: string, b: string, into: string) =>
    `<feBlend in="${name}${a}" in2="${name}${b}" mode="screen" result="${into}"/>`
  return (
    only('r', RED) +
    shifted('r', `-${split}`) +
    only('g', GREEN) +
    only('b', BLUE) +
    shifted('b', split) +
    screened('ro', 'g', `${name}m`) +
    screened('m', 'bo', result)
  )
}

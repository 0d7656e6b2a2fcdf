import { lerp, num, times } from '../numbers'
import { seededRandom } from './random'

/**
 * Pictures of weather, light and noise, as SVG texts. Page and renderer draw the very same marks, because
 * chance comes from fixed seeds in a fixed order.
 */

export const TILE_WIDTH = 960
export const TILE_HEIGHT = 540

const SOFT_DISC =
  '<radialGradient id="d"><stop offset="0" stop-color="#fff"/>' +
  '<stop offset="0.45" stop-color="#fff" stop-opacity="0.9"/>' +
  '<stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient>'

const STREAK =
  '<linearGradient id="k" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#fff" stop-opacity="0"/>' +
  '<stop offset="0.5" stop-color="#fff" stop-opacity="0.9"/>' +
  '<stop offset="1" stop-color="#fff" stop-opacity="0"/></linearGradient>'

const svg = (width: number, height: number, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${num(width)}" height="${num(height)}">${content}</svg>`

/** The tile twice across and twice down, so that a window of one tile fits anywhere within the first. */
export function patternTileSvg(background: string, definitions: string, marks: string): string {
  const pattern =
    `<pattern id="t" width="${TILE_WIDTH}" height="${TILE_HEIGHT}" patternUnits="userSpaceOnUse">` +
    `${marks}</pattern>`
  return svg(
    2 * TILE_WIDTH,
    2 * TILE_HEIGHT,
    `<defs>${definitions}${pattern}</defs><rect width="100%" height="100%" fill="${background}"/>` +
      '<rect width="100%" height="100%" fill="url(#t)"/>',
  )
}

/** A mark that reaches over an edge goes on at the opposite one, so that tiles join without seams. */
function wrapped(x: number, y: number, margin: number, draw: (x: number, y: number) => string): string {
  const copies = (place: number, size: number) =>
    [place - size, place, place + size].filter(copy => copy >= -margin && copy <= size + margin)
  return copies(x, TILE_WIDTH)
    .flatMap(left => copies(y, TILE_HEIGHT).map(top => draw(left, top)))
    .join('')
}

const disc = (x: number, y: number, radius: string, opacity: string) =>
  `<circle cx="${num(x, 1)}" cy="${num(y, 1)}" r="${radius}" fill="url(#d)" opacity="${opacity}"/>`

export function dotFieldSvg(
  seed: number,
  count: number,
  minRadius: number,
  maxRadius: number,
  maxOpacity: number,
): string {
  const random = seededRandom(seed)
  const marks = times(count, () => {
    const x = random() * TILE_WIDTH
    const y = random() * TILE_HEIGHT
    const radius = lerp(minRadius, maxRadius, random())
    const opacity = lerp(0.35, 1, random()) * maxOpacity
    return wrapped(x, y, radius, (left, top) => disc(left, top, num(radius, 2), num(opacity, 3)))
  })
  return patternTileSvg('#000', SOFT_DISC, marks.join(''))
}

export function streakFieldSvg(
  seed: number,
  count: number,
  minLength: number,
  maxLength: number,
  slant: number,
  strokeWidth: number,
  maxOpacity: number,
): string {
  const random = seededRandom(seed)
  const marks = times(count, () => {
    const x = random() * TILE_WIDTH
    const y = random() * TILE_HEIGHT
    const length = lerp(minLength, maxLength, random())
    const opacity = lerp(0.3, 1, random()) * maxOpacity
    const margin = Math.max(length, Math.abs(length * slant)) + strokeWidth
    return wrapped(
      x,
      y,
      margin,
      (left, top) =>
        `<line x1="${num(left, 1)}" y1="${num(top, 1)}" x2="${num(left + length * slant, 1)}" ` +
        `y2="${num(top + length, 1)}" stroke="url(#k)" stroke-width="${num(strokeWidth)}" ` +
        `stroke-linecap="round" opacity="${num(opacity, 3)}"/>`,
    )
  })
  return patternTileSvg('#000', STREAK, marks.join(''))
}

/** The clumpy map that dissolving titles are eaten away by; one picture for each frame size. */
export function noiseFieldSvg(width: number, height: number): string {
  const w = Math.max(8, Math.round(width))
  const h = Math.max(8, Math.round(height))
  const area = Math.max(0.05, (w * h) / 1_000_000)
  const random = seededRandom(99)
  const pass = (count: number, radius: number, opacity: number) =>
    times(Math.round(count * area), () => {
      const x = random() * w
      return disc(x, random() * h, num(radius * Math.sqrt(area)), num(opacity))
    }).join('')
  const marks = pass(90, 26, 0.55) + pass(180, 13, 0.5) + pass(420, 6, 0.45)
  return svg(w, h, `<defs>${SOFT_DISC}</defs><rect width="100%" height="100%" fill="#000"/>${marks}`)
}

/** The part of the radius up to which a pool of light is full. */
export const POOL_CORE = 0.52

/** A soft disc of light on nothing. */
export function spotlightPoolSvg(size: number): string {
  const side = Math.max(2, Math.round(size))
  const pool =
    `<radialGradient id="p"><stop offset="0" stop-color="#fff"/><stop offset="${POOL_CORE}" stop-color="#fff"/>` +
    '<stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient>'
  return svg(side, side, `<defs>${pool}</defs><rect width="100%" height="100%" fill="url(#p)"/>`)
}

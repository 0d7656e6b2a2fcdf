/*
 * Builds SVG pictures whose colours are chosen for the blend mode that they are used with. White
 * changes nothing when multiplied and black nothing when screened, so each picture starts from
 * that background and paints only where the effect should show. All go through `picture`, which
 * sets size and background.
 */
import { num } from '../numbers'

/** Full-frame pictures that are blended over the footage, by preview and renderer alike. */

function picture(
  width: number,
  height: number,
  background: string,
  definitions: string,
  marks: string,
): string {
  // The viewBox equals the rounded size, so one unit in the marks is one pixel.
  const [w, h] = [num(Math.round(width)), num(Math.round(height))]
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="0 0 ${w} ${h}">` +
    (definitions && `<defs>${definitions}</defs>`) +
    `<rect width="100%" height="100%" fill="${background}"/>${marks}</svg>`
  )
}

/**
 * `paint` must be the id of a gradient or pattern among the same picture's definitions.
 */
const cover = (paint: string) => `<rect width="100%" height="100%" fill="url(#${paint})"/>`

/** Multiplied. */
export function vignetteSvg(width: number, height: number, amount: number): string {
  // Clear up to 55% of the radius, then darker towards the corners: an amount of 0.5 ends at an
  // opacity of 0.425.
  const shade =
    '<radialGradient id="v" cx="50%" cy="50%" r="72%">' +
    '<stop offset="55%" stop-color="#000" stop-opacity="0"/>' +
    `<stop offset="100%" stop-color="#000" stop-opacity="${num(0.85 * amount, 3)}"/></radialGradient>`
  return picture(width, height, '#fff', shade, cover('v'))
}

/** Multiplied. */
export function scanlinesSvg(width: number, height: number, amount: number): string {
  // A height of 1080 gives a period of 12 with 6 dark rows. The minimum of 3 keeps a light row
  // between the dark ones in small pictures.
  const period = Math.max(3, Math.round(height / 90))
  const dark = Math.max(1, Math.round(period / 2))
  const lines =
    `<pattern id="s" width="1" height="${num(period)}" patternUnits="userSpaceOnUse">` +
    `<rect width="1" height="${num(dark)}" fill="#000" fill-opacity="${num(0.5 * amount, 3)}"/></pattern>`
  return picture(width, height, '#fff', lines, cover('s'))
}

/** Screened. */
export function lightLeakSvg(width: number, height: number, amount: number): string {
  const light = (id: string, place: string, color: string, opacity: number) =>
    `<radialGradient id="${id}" ${place}>` +
    `<stop offset="0%" stop-color="${color}" stop-opacity="${num(opacity, 3)}"/>` +
    `<stop offset="100%" stop-color="${color}" stop-opacity="0"/></radialGradient>`
  const lights =
    light('o', 'cx="8%" cy="18%" r="55%"', '#ff8a3d', 0.75 * amount) +
    light('p', 'cx="92%" cy="70%" r="48%"', '#ff4d6d', 0.45 * amount)
  return picture(width, height, '#000', lights, cover('o') + cover('p'))
}

/** Multiplied. */
export function cinemaBarsSvg(width: number, height: number, amount: number): string {
  // At 1080 high, an amount of 0.5 gives 64.8, so bars of 65 pixels; the lower one starts at 1015
  // and ends flush with the picture's rounded height.
  const bar = Math.max(1, Math.round(amount * 0.12 * height))
  const barAt = (y: number) => `<rect y="${num(y)}" width="100%" height="${num(bar)}" fill="#000"/>`
  return picture(width, height, '#fff', '', barAt(0) + barAt(Math.round(height) - bar))
}

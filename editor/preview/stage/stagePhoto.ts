import { photoCopy, readyPhotoCopy, TILE_PHOTO } from '../../services/photoCopies'

/** The longer sides of copies for the stage. Browsers paint even the largest without a noticeable stop. */
const SIDES = [2048, 4096, 6144] as const

/**
 * A photo for the stage with about so many pixels along its longer side. Until that copy is made, the largest that
 * there is stands in, which may be blurred.
 */
export function stagePhoto(url: string, longerSide: number): { address: string | null; isSharp: boolean } {
  const wanted = SIDES.find(side => side >= longerSide) ?? SIDES[2]
  const sharp = photoCopy(url, wanted).value
  const largest = SIDES.map(side => readyPhotoCopy(url, side)).findLast(copy => copy !== null)
  const address = sharp ?? largest ?? photoCopy(url, SIDES[0]).value ?? photoCopy(url, TILE_PHOTO).value
  return { address, isSharp: sharp !== null }
}

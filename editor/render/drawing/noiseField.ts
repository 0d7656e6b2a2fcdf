import { noiseFieldSvg } from '../../model/fx/patternArt'
import { svgDataUrl } from '../../model/look/svgText'

/** The map that titles dissolve by: one picture for each frame size, kept for the page's life. */
const urls = new Map<string, string>()
const images = new Map<string, HTMLImageElement>()

const keyOf = (width: number, height: number) => `${Math.round(width)}x${Math.round(height)}`

export function noiseImageUrl(width: number, height: number): string {
  const key = keyOf(width, height)
  const url = urls.get(key) ?? svgDataUrl(noiseFieldSvg(Math.round(width), Math.round(height)))
  urls.set(key, url)
  return url
}

/** Starts loading the picture, so that a later capture of the stage finds it. */
export function loadNoiseImage(width: number, height: number): void {
  noiseImage(width, height)
}

/** The picture once it has loaded; the first call starts that. */
export function noiseImage(width: number, height: number): HTMLImageElement | null {
  const key = keyOf(width, height)
  const image = images.get(key) ?? new Image()
  if (!images.has(key)) {
    images.set(key, image)
    image.src = noiseImageUrl(width, height)
  }
  return image.complete && image.naturalWidth > 0 ? image : null
}

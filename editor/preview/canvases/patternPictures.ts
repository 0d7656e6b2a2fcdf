import { ATMOS_TILES, type AtmosLayer } from '../../model/fx/atmosphere'
import { spotlightPoolSvg } from '../../model/fx/patternArt'
import { svgDataUrl } from '../../model/look/svgText'

/**
 * The pictures that weather and light are drawn with, turned into pixels once: drawing an SVG picture again on
 * each frame would cost too much.
 */
const pictures = new Map<string, { pixels: OffscreenCanvas | null; waiting: Set<() => void> }>()

function pictureOf(key: string, svg: () => string, onLoad: () => void, tint?: AtmosLayer['tint']) {
  const known = pictures.get(key)
  if (known) {
    if (!known.pixels) known.waiting.add(onLoad)
    return known.pixels
  }
  const entry = { pixels: null as OffscreenCanvas | null, waiting: new Set([onLoad]) }
  pictures.set(key, entry)
  const image = new Image()
  image.onload = () => {
    entry.pixels = pixelsOf(image, tint)
    for (const tell of entry.waiting) tell()
    entry.waiting.clear()
  }
  image.src = svgDataUrl(svg())
  return null
}

function pixelsOf(image: HTMLImageElement, tint: AtmosLayer['tint']): OffscreenCanvas {
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  const context = canvas.getContext('2d')
  context?.drawImage(image, 0, 0)
  if (context && tint) {
    context.globalCompositeOperation = 'multiply'
    context.fillStyle = `rgb(${tint.map(factor => Math.round(factor * 255)).join(',')})`
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  return canvas
}

/** Null until the picture has loaded, which `onLoad` tells. */
export const tilePicture = ({ field, tint }: AtmosLayer, onLoad: () => void) =>
  pictureOf(`fx:${field}`, ATMOS_TILES[field], onLoad, tint)

const POOL_SIZE = 512

/** The pool of light in one size for all: it has no details that scaling could spoil. */
export const poolPicture = (onLoad: () => void) =>
  pictureOf('fxpool', () => spotlightPoolSvg(POOL_SIZE), onLoad)

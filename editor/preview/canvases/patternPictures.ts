import { ATMOS_TILES, type AtmosLayer } from '../../model/fx/atmosphere'
import { svgDataUrl } from '../../model/look/svgText'

type Tile = Pick<AtmosLayer, 'field' | 'tint'>

/**
 * The pictures that weather is drawn with, turned into pixels once: drawing an SVG picture again on each frame would
 * cost too much.
 */
const pictures = new Map<string, { pixels: OffscreenCanvas | null; waiting: Set<() => void> }>()

/** Null until the picture has loaded, which `onLoad` tells. */
export function tilePicture(tile: Tile, onLoad: () => void): OffscreenCanvas | null {
  const known = pictures.get(tile.field)
  if (known) {
    if (!known.pixels) known.waiting.add(onLoad)
    return known.pixels
  }
  const entry = { pixels: null as OffscreenCanvas | null, waiting: new Set([onLoad]) }
  pictures.set(tile.field, entry)
  const image = new Image()
  image.onload = () => {
    entry.pixels = lightOf(image, tile)
    for (const tell of entry.waiting) tell()
    entry.waiting.clear()
  }
  image.src = svgDataUrl(ATMOS_TILES[tile.field]())
  return null
}

/** The marks of a grey picture as light on nothing: its black would fill the holes of what it is blended with. */
function lightOf(image: HTMLImageElement, { tint = [1, 1, 1] }: Tile): OffscreenCanvas {
  const { naturalWidth: width, naturalHeight: height } = image
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) return canvas
  context.drawImage(image, 0, 0)
  const picture = context.getImageData(0, 0, width, height)
  const { data } = picture
  const [red, green, blue] = tint
  for (let i = 0; i < data.length; i += 4) {
    data[i + 3] = data[i] ?? 0
    data[i] = 255 * red
    data[i + 1] = 255 * green
    data[i + 2] = 255 * blue
  }
  context.putImageData(picture, 0, 0)
  return canvas
}

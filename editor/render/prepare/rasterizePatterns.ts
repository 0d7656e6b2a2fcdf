/*
 * Turns pattern keys into base64 PNG pictures, one after another, by loading each SVG as an image
 * and copying it to a canvas; a key that has no SVG gets no entry.
 */
import { svgDataUrl } from '../../model/look/svgText'
import { patternSvgFor } from '../graph/patterns'
import { newCanvas, pngBase64 } from '../pictures/drawnPicture'

/** Draws the patterns that effects lay over the footage, by key. */
export async function rasterizePatterns(
  keys: readonly string[],
  width: number,
  height: number,
): Promise<Record<string, string>> {
  const pictures: Record<string, string> = {}
  for (const key of keys) {
    const svg = patternSvgFor(key, width, height)
    if (!svg) continue
    const image = new Image()
    image.src = svgDataUrl(svg)
    // Decoding must end before the natural size is read below.
    await image.decode().catch(() => {
      throw new Error(`pattern failed to draw: ${key}`)
    })
    const canvas = newCanvas(image.naturalWidth, image.naturalHeight)
    canvas.getContext('2d')?.drawImage(image, 0, 0)
    pictures[key] = pngBase64(canvas)
  }
  return pictures
}

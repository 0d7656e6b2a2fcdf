/**
 * Makes a canvas that isn't attached to the page, with sides rounded and never below one pixel,
 * and throws when there is no 2d context for it.
 */
interface Paper {
  canvas: HTMLCanvasElement
  context: CanvasRenderingContext2D
}

/** An empty canvas of whole pixels to draw on. */
export function paperOf(
  page: Document,
  width: number,
  height: number,
  settings?: CanvasRenderingContext2DSettings,
): Paper {
  const canvas = page.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width))
  canvas.height = Math.max(1, Math.round(height))
  const context = canvas.getContext('2d', settings)
  if (!context) throw new Error('canvas 2d unavailable')
  return { canvas, context }
}

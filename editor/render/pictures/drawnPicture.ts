import type { OverlayPatch } from '../overlayPatch'

/** A picture of one clip, before it is known whose it is. */
export type DrawnPatch = Omit<OverlayPatch, 'clipId'>

/** Only one picture is drawn at a time, so that all of them can share one SVG filter. */
export const RASTER_FILTER_ID = 'tovu-raster-fx'

export function pngBase64(canvas: HTMLCanvasElement): string {
  return canvas.toDataURL('image/png').replace(/^[^,]*,/, '')
}

export function newCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.ceil(width))
  canvas.height = Math.max(1, Math.ceil(height))
  return canvas
}

/** A canvas as a patch: where its corner lies, and how its centre lies to the clip's position. */
export function patchOf(
  canvas: HTMLCanvasElement,
  corner: { x: number; y: number },
  anchor: { x: number; y: number },
  span: { startMs: number; endMs: number },
): DrawnPatch {
  const [x, y] = [Math.round(corner.x), Math.round(corner.y)]
  const { width: w, height: h } = canvas
  return {
    startMs: span.startMs,
    endMs: span.endMs,
    data: pngBase64(canvas),
    x,
    y,
    w,
    h,
    dx: x + w / 2 - anchor.x,
    dy: y + h / 2 - anchor.y,
  }
}

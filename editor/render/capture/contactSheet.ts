/*
 * Lays captured frames out in a grid, row by row from the top left, and writes a time label on
 * each one. When sound data is given, the canvas is made taller and a strip across its full width
 * is drawn under the grid, after the cells. No frames, or no 2d context, give null instead of a
 * canvas.
 */
import { lengthLabel } from '../../model/time'
import { AUDIO_STRIP, drawAudioStrip, type AudioStripData } from './audioStrip'

export interface SheetFrame {
  atMs: number
  /** Null when it could not be captured. */
  canvas: HTMLCanvasElement | null
}

export interface ContactSheetOptions {
  cellWidth: number
  cellHeight: number
  columns?: number
  label?: (atMs: number) => string
  audio?: AudioStripData | null
}

export function defaultSheetColumns(frameCount: number): number {
  // The square root keeps rows and columns about equal: 12 frames give 4 columns and 3 rows. The
  // cap makes 37 frames 6 columns by 7 rows.
  return frameCount <= 1 ? 1 : Math.min(6, Math.ceil(Math.sqrt(frameCount)))
}

/** Frames of a stretch of the edit in one picture, with its sound under them. */
export function contactSheet(
  frames: readonly SheetFrame[],
  options: ContactSheetOptions,
): HTMLCanvasElement | null {
  if (frames.length === 0) return null
  const { cellWidth, cellHeight, audio } = options
  // With || a count of 0 falls back to the default too, and a negative one is raised to 1, so the
  // divisions below never meet a zero.
  const columns = Math.max(1, options.columns || defaultSheetColumns(frames.length))
  const width = columns * cellWidth
  const height = Math.max(1, Math.ceil(frames.length / columns)) * cellHeight
  // A cell 180 high gives a strip of 99; one 100 high would give 55, which is raised to 72.
  const stripHeight = audio ? Math.max(72, Math.min(160, Math.round(0.55 * cellHeight))) : 0

  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height + stripHeight
  const context = canvas.getContext('2d')
  if (!context) return null
  context.fillStyle = '#101014'
  // Places left over in the last row keep this colour.
  context.fillRect(0, 0, width, height)
  for (const [i, frame] of frames.entries()) {
    const x = (i % columns) * cellWidth
    const y = Math.floor(i / columns) * cellHeight
    drawCell(context, frame, x, y, options)
  }
  if (audio) drawAudioStrip(context, audio, { top: height, width, height: stripHeight })
  return canvas
}

function drawCell(
  context: CanvasRenderingContext2D,
  { atMs, canvas }: SheetFrame,
  x: number,
  y: number,
  { cellWidth: w, cellHeight: h, label }: ContactSheetOptions,
): void {
  if (canvas) context.drawImage(canvas, x, y, w, h)
  else {
    context.fillStyle = '#1b1b22'
    context.fillRect(x + 1, y + 1, w - 2, h - 2)
  }
  const text = label?.(atMs) ?? lengthLabel(atMs)
  const inset = Math.max(3, Math.round(0.02 * w))
  const size = Math.max(9, Math.round(0.09 * h))
  context.font = `600 ${size}px ${AUDIO_STRIP.font}`
  context.textAlign = 'left'
  context.textBaseline = 'bottom'
  context.fillStyle = 'rgba(0,0,0,0.66)'
  // The font must be set before the text is measured, or the backing gets the width of another
  // font.
  context.fillRect(x + inset, y + h - inset - size - 4, context.measureText(text).width + 2 * inset, size + 6)
  context.fillStyle = '#ffffff'
  context.fillText(text, x + 2 * inset, y + h - inset - 2)
  context.lineWidth = 1
  context.strokeStyle = 'rgba(255,255,255,0.10)'
  // Half a pixel inwards, a line one pixel wide covers whole pixels and isn't blurred over two.
  context.strokeRect(x + 0.5, y + 0.5, w - 1, h - 1)
}

import { EMOJI_FAMILY } from '../../model/text/fonts'
import { textMeasureContext } from '../../model/text/measure'

/** Of the font size. */
export const LINE_HEIGHT = 1.25

interface Lettering {
  font: string
  fontPx: number
  bold: boolean
  italic: boolean
}

export function textFont({ font, fontPx, bold, italic }: Lettering, emoji = false): string {
  if (emoji) return `400 ${fontPx}px '${EMOJI_FAMILY}', sans-serif`
  return `${italic ? 'italic ' : ''}${bold ? '700' : '400'} ${fontPx}px '${font}', sans-serif`
}

/** The baseline of a line of text, where the stage has it: the face's own height is centred in the line. */
export function baselineOf(context: CanvasRenderingContext2D, middle: number): number {
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('x')
  return middle + (fontBoundingBoxAscent - fontBoundingBoxDescent) / 2
}

/** Pixels by which letters stick out of their lines: slanted ones do at the side, those of some faces all around. */
export function letterReach(lettering: Lettering, lines: readonly string[]): { x: number; y: number } {
  const context = textMeasureContext()
  if (!context) return { x: 0, y: 0 }
  context.font = textFont(lettering)
  const half = (LINE_HEIGHT * lettering.fontPx) / 2
  const baseline = baselineOf(context, 0)
  const reach = { x: 0, y: 0 }
  for (const line of lines) {
    const ink = context.measureText(line)
    reach.x = Math.max(reach.x, ink.actualBoundingBoxLeft, ink.actualBoundingBoxRight - ink.width)
    const [up, down] = [ink.actualBoundingBoxAscent - baseline, ink.actualBoundingBoxDescent + baseline]
    reach.y = Math.max(reach.y, up - half, down - half)
  }
  return reach
}

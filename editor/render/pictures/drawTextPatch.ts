/*
 * Draws the lines or the placed words of one spec on a canvas of their own and returns it as a
 * patch. The block of text is measured first, then a margin is added for all that reaches beyond
 * it: label, chips, slanted letters, shadow and glow. Label, chips and letters are painted in this
 * order, since each lies on the one before. Layer effects are applied last, to the finished
 * canvas, so that they follow the outline of label and letters together.
 */
import { hasLayerEffects } from '../../model/look/layerEffects'
import { textMeasureContext } from '../../model/text/measure'
import { applyEffectsFilter } from '../drawing/canvasFilters'
import { canvasGradient } from '../drawing/canvasGradient'
import { effectsMargin } from '../drawing/effectsFilter'
import { baselineOf, letterReach, LINE_HEIGHT, textFont } from '../drawing/letters'
import { newCanvas, patchOf, RASTER_FILTER_ID, type DrawnPatch } from './drawnPicture'
import type { PlacedWord, TextPatchSpec } from './textPatchSpecs'

/** The measures of text on the stage. All but the shadow's are parts of the font size. */
const BOX = { x: 0.5, y: 0.15, radius: 0.3 }
const CHIP = { x: 0.24, y: 0.06, radius: 0.28 }
const SHADOW = { offset: 1, blur: 3, color: 'rgba(0,0,0,0.45)' }

interface Box {
  x: number
  y: number
  w: number
  h: number
}

/** Draws a piece of text with its middle on the given place; null when there is nothing to see. */
export function drawTextPatch(
  spec: TextPatchSpec,
  anchorX: number,
  anchorY: number,
  shadowScale: number,
): DrawnPatch | null {
  const { fontPx, effects, unitPx, background } = spec
  // Text with a gradient or effects of its own goes without the standard soft shadow.
  const isStyled = Boolean(spec.gradient) || hasLayerEffects(effects)
  const block = blockSize(spec)
  if (block.w <= 0 || block.h <= 0) return null

  // At a scale of 1 the shadow needs 3 + 1 = 4 pixels of room.
  const soft = isStyled ? 0 : Math.ceil((SHADOW.blur + SHADOW.offset) * shadowScale)
  const clearance = soft + 2 + effectsMargin(effects, unitPx)
  const letters = letterReach(
    spec,
    (spec.words ?? spec.lines).map(({ text }) => text),
  )
  const margin = (axis: 'x' | 'y') => {
    const box = background ? BOX[axis] * fontPx : 0
    const chip = spec.words?.some(word => word.chip) ? CHIP[axis] * fontPx : 0
    // The largest reach counts and not the sum, because all of them start at the block's edge. A
    // label at a font size of 100 reaches 50 to the side; with 4 for the shadow and 2 spare
    // pixels, the margin is 56.
    return Math.ceil(Math.max(box, chip, letters[axis]) + clearance)
  }
  const [marginX, marginY] = [margin('x'), margin('y')]
  const canvas = newCanvas(block.w + 2 * marginX, block.h + 2 * marginY)
  const context = canvas.getContext('2d')
  if (!context) return null

  const box: Box = { x: marginX, y: marginY, ...block }
  if (background) fillAround(context, box, BOX, fontPx, background)
  // A canvas keeps its shadow until it is set again, so each word has to switch it on or off. The
  // label is filled before the first call and casts none.
  const shade = (on: boolean) => {
    context.shadowColor = on && !isStyled ? SHADOW.color : 'transparent'
    context.shadowBlur = SHADOW.blur * shadowScale
    context.shadowOffsetY = SHADOW.offset * shadowScale
  }
  if (spec.words) drawWords(context, spec, spec.words, box, shade)
  else drawLines(context, spec, spec.lines, box, shade)

  const drawn = hasLayerEffects(effects)
    ? applyEffectsFilter(document, canvas, effects, unitPx, RASTER_FILTER_ID)
    : canvas
  // Puts the middle of the block on the anchor. With an anchor at 480, a block of 200 and a margin
  // of 56, the corner is at 480 - 100 - 56 = 324.
  const corner = { x: anchorX - block.w / 2 - marginX, y: anchorY - block.h / 2 - marginY }
  return patchOf(drawn, corner, { x: anchorX, y: anchorY }, spec)
}

function blockSize(spec: TextPatchSpec): { w: number; h: number } {
  const lineHeight = LINE_HEIGHT * spec.fontPx
  // Words have their places already, so nothing is measured here. The width is at least 1, which
  // leaves only a line count of 0 to make the block empty.
  if (spec.words) return { w: Math.max(1, spec.lineW), h: spec.lineCount * lineHeight }
  const context = textMeasureContext()
  if (!context) throw new Error('canvas 2d unavailable')
  context.font = textFont(spec)
  const widths = spec.lines.map(({ text }) => context.measureText(text).width)
  // The 0 keeps the result finite when there are no lines, as the maximum of nothing is -Infinity.
  return { w: Math.max(0, ...widths), h: spec.lines.length * lineHeight }
}

function fillAround(
  context: CanvasRenderingContext2D,
  { x, y, w, h }: Box,
  reach: typeof BOX,
  fontPx: number,
  color: string,
): void {
  const [dx, dy] = [reach.x * fontPx, reach.y * fontPx]
  context.fillStyle = color
  context.beginPath()
  context.roundRect(x - dx, y - dy, w + 2 * dx, h + 2 * dy, reach.radius * fontPx)
  context.fill()
}

function drawWords(
  context: CanvasRenderingContext2D,
  spec: TextPatchSpec,
  words: readonly PlacedWord[],
  box: Box,
  shade: (on: boolean) => void,
): void {
  const h = LINE_HEIGHT * spec.fontPx
  // All chips come before all letters. A chip reaches beyond its word and would otherwise cover
  // the end of the word before it.
  for (const { chip, x, w, line } of words) {
    if (chip) fillAround(context, { x: box.x + x, y: box.y + line * h, w, h }, CHIP, spec.fontPx, chip)
  }
  for (const { text, x, line, color, emoji, shadow } of words) {
    // Has to come before the baseline is asked for, as an emoji takes another font than the words
    // around it.
    context.font = textFont(spec, emoji)
    context.fillStyle = color
    shade(shadow)
    context.fillText(text, box.x + x, baselineOf(context, box.y + (line + 0.5) * h))
  }
}

function drawLines(
  context: CanvasRenderingContext2D,
  spec: TextPatchSpec,
  lines: readonly { text: string; color: string }[],
  { x, y, w, h }: Box,
  shade: (on: boolean) => void,
): void {
  context.font = textFont(spec)
  context.textAlign = spec.align
  // The x that `fillText` takes means the left end, middle or right end of a line, depending on
  // `textAlign`. For a block from 56 to 256 these are 56, 156 and 256.
  const left = { left: x, center: x + w / 2, right: x + w }[spec.align]
  shade(true)
  for (const [i, { text, color }] of lines.entries()) {
    // The gradient gets the whole block and not the line, so that it runs on from one line to the
    // next.
    context.fillStyle = spec.gradient ? canvasGradient(context, spec.gradient, x, y, w, h) : color
    // The second of three lines in a block 300 high has its middle at 1.5 * 300 / 3 = 150 below
    // the top.
    const middle = y + ((i + 0.5) * h) / lines.length
    context.fillText(text, left, baselineOf(context, middle))
  }
}

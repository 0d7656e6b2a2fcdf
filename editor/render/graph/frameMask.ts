import { hexBytes } from '../../model/look/color'
import { DEFAULT_FRAME_RADIUS_PCT } from '../../model/look/frame'
import { clamp, num, roundTo } from '../../model/numbers'
import type { ClipFrame } from '../../model/types'
import { FROM_RGBA } from './colourSpace'
import { repeated, type ChunkContext } from './chunkContext'

/** Coverage, 0..255, of a shape that is inset by some pixels, with a soft edge of one pixel. */
function coverageExpr({ shape, radiusPct }: ClipFrame, w: number, h: number, insetPx: number): string {
  const side = Math.min(w, h)
  const [x, y] = [`abs(X+0.5-${num(w / 2)})`, `abs(Y+0.5-${num(h / 2)})`]
  const soft = (distance: string) => `255*clip(0.5-(${distance}),0,1)`
  if (shape === 'circle') return soft(`hypot(${x},${y})-${num(side / 2 - insetPx, 2)}`)

  const part = shape === 'rounded' ? clamp((radiusPct ?? DEFAULT_FRAME_RADIUS_PCT) / 100, 0, 0.5) : 0
  const radius = Math.max(0, part * side - insetPx)
  const [dx, dy] = [`${x}-${num(w / 2 - insetPx - radius, 2)}`, `${y}-${num(h / 2 - insetPx - radius, 2)}`]
  const outside = `hypot(max(${dx},0),max(${dy},0))+min(max(${dx},${dy}),0)`
  return soft(`${outside}-${num(radius, 2)}`)
}

/** Width of a frame's border in pixels, never so wide that it hides the picture. */
export function borderOf({ borderWidth }: ClipFrame, { w, h }: { w: number; h: number }): number {
  return roundTo(clamp(borderWidth || 0, 0, 0.24 * Math.min(w, h)), 2)
}

/** Draws a border into the picture. Its outline is worked out once. */
export function framed(
  context: ChunkContext,
  stream: string,
  frame: ClipFrame,
  { w, h, frames }: { w: number; h: number; frames: number },
): string {
  const { graph } = context
  const border = borderOf(frame, { w, h })
  if (border <= 0) return stream
  const [r, g, b] = hexBytes(frame.borderColor || '#ffffff')
  const ring = `255-${coverageExpr(frame, w, h, border)}`
  const color = graph.chain(
    [],
    [
      `color=black:s=${num(w)}x${num(h)}:r=${num(context.grid.fps)}`,
      'trim=end_frame=1',
      'format=gbrap',
      `geq=r=${num(r)}:g=${num(g)}:b=${num(b)}:a='${ring}'`,
      FROM_RGBA,
      repeated(context, frames),
    ],
  )
  return graph.chain([stream, color], ['overlay=shortest=1'])
}

/** The shape that a frame cuts out of the picture, as an alpha plane. */
export function frameMaskFilter(
  context: ChunkContext,
  frame: ClipFrame,
  { w, h, frames }: { w: number; h: number; frames: number },
): string {
  return context.graph.chain(
    [],
    [
      `color=white:s=${num(w)}x${num(h)}:r=${num(context.grid.fps)}`,
      'trim=end_frame=1',
      'format=gray',
      `geq=lum='${coverageExpr(frame, w, h, 0)}'`,
      repeated(context, frames),
    ],
  )
}

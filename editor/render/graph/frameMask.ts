import { hexBytes } from '../../model/look/color'
import { DEFAULT_FRAME_RADIUS_PCT } from '../../model/look/frame'
import { clamp, num, roundTo } from '../../model/numbers'
import type { ClipFrame } from '../../model/types'
import { FROM_RGBA } from './colourSpace'
import { frameAt } from '../../model/store/valuesAt'
import { inARow, openMask, plain, repeated, type ChunkContext, type Layer } from './chunkContext'
import { eachLook, looksOf } from './looksOverTime'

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

/** The frames that a clip gets over time. */
const framesOf = (context: ChunkContext, layer: Layer) =>
  looksOf(context, layer, clipMs => JSON.stringify(frameAt(layer.clip, clipMs)))

/** Draws a clip's border into its picture. Each outline is worked out once. */
export function framed(context: ChunkContext, layer: Layer): Layer {
  const looks = framesOf(context, layer)
  return eachLook(context, layer, looks, (part, clipMs) => {
    const frame = frameAt(layer.clip, clipMs)
    const stream =
      looks.length > 1 ? context.graph.chain(part.stream, insetFilters(frame, part)) : part.stream
    return bordered(context, { ...part, stream }, frame)
  })
}

/** Makes room for a border that changes; the picture comes with the room for one that stays. */
function insetFilters(frame: ClipFrame | null, { w, h }: Layer): string[] {
  const border = frame ? Math.floor(borderOf(frame, { w, h })) : 0
  if (border === 0) return []
  const inner = { w: w - 2 * border, h: h - 2 * border }
  const fill = Math.max(inner.w / w, inner.h / h)
  const size = `${num(Math.ceil(w * fill))}:${num(Math.ceil(h * fill))}`
  return [
    `scale=${size}`,
    `crop=${num(inner.w)}:${num(inner.h)}`,
    `pad=${num(w)}:${num(h)}:-1:-1`,
    'setsar=1',
  ]
}

function bordered(context: ChunkContext, { stream, w, h, frames }: Layer, frame: ClipFrame | null): string {
  const { graph } = context
  const border = frame ? borderOf(frame, { w, h }) : 0
  if (!frame || border <= 0) return stream
  const [r, g, b] = hexBytes(frame.borderColor || '#ffffff')
  const ring = `255-${coverageExpr(frame, w, h, border)}`
  const color = graph.chain(
    [],
    [
      plain(context, 'black', w, h, 1),
      'format=gbrap',
      `geq=r=${num(r)}:g=${num(g)}:b=${num(b)}:a='${ring}'`,
      FROM_RGBA,
      repeated(context, frames),
    ],
  )
  return graph.chain([stream, color], ['overlay=shortest=1'])
}

/** The shape that a clip's frame cuts out of its picture, as an alpha plane. */
export function frameMask(context: ChunkContext, layer: Layer): string {
  const { graph } = context
  const { clip, w, h } = layer
  const masks = framesOf(context, layer).map(({ from, to, clipMs }) => {
    const frame = frameAt(clip, clipMs)
    if (!frame) return openMask(context, w, h, to - from)
    return graph.chain(
      [],
      [
        plain(context, 'white', w, h, 1),
        'format=gray',
        `geq=lum='${coverageExpr(frame, w, h, 0)}'`,
        repeated(context, to - from),
      ],
    )
  })
  return inARow(context, masks)
}

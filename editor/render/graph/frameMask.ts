import { hexBytes } from '../../model/look/color'
import { DEFAULT_FRAME_RADIUS_PCT, shownBorder } from '../../model/look/frame'
import { clamp, num, roundTo } from '../../model/numbers'
import type { ClipFrame, EditorClip } from '../../model/types'
import { clipSizeAt, largestScale } from '../clipSize'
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

/** Width of a frame's border in pixels. */
export function borderOf({ borderWidth }: ClipFrame, box: { w: number; h: number }): number {
  return roundTo(shownBorder(borderWidth, box), 2)
}

/** Where the picture lies within a frame. */
export function innerBox(frame: ClipFrame | null | undefined, box: { w: number; h: number }) {
  const side = Math.min(box.w, box.h)
  const { w, h } = frame?.shape === 'circle' ? { w: side, h: side } : box
  const border = frame ? 2 * Math.floor(borderOf(frame, box)) : 0
  return { w: w - border, h: h - border }
}

/** Whether a clip's frame stays the same on its layer. */
export function hasStillFrame(clip: EditorClip): boolean {
  const { frame, keyframes = [] } = clip
  const isGrowing = keyframes.some(({ atMs }) => clipSizeAt(clip, atMs).w < largestScale(clip))
  return !keyframes.some(keyframe => keyframe.frame !== undefined) && !(frame?.borderWidth && isGrowing)
}

/** A clip's frame at some time. A border keeps its width while its layer, drawn at its largest, is made smaller. */
function drawnFrameAt(clip: EditorClip, clipMs: number): ClipFrame | null {
  const frame = frameAt(clip, clipMs)
  const growth = clipSizeAt(clip, clipMs).w / largestScale(clip)
  return frame && { ...frame, borderWidth: frame.borderWidth / growth }
}

/** The frames that a clip gets over time. */
const framesOf = (context: ChunkContext, layer: Layer) =>
  looksOf(context, layer, clipMs => {
    const frame = drawnFrameAt(layer.clip, clipMs)
    return JSON.stringify(frame && { ...frame, borderWidth: Math.round(borderOf(frame, layer)) })
  })

/** Draws a clip's border into its picture. Each outline is worked out once. */
export function framed(context: ChunkContext, layer: Layer): Layer {
  const isStill = hasStillFrame(layer.clip)
  return eachLook(context, layer, framesOf(context, layer), (part, clipMs) => {
    const frame = drawnFrameAt(layer.clip, clipMs)
    const stream = isStill ? part.stream : context.graph.chain(part.stream, insetFilters(frame, part))
    return bordered(context, { ...part, stream }, frame)
  })
}

/** Makes room for a border that changes; the picture comes with the room for one that stays. */
function insetFilters(frame: ClipFrame | null, { w, h }: Layer): string[] {
  const inner = innerBox(frame, { w, h })
  if (inner.w === w && inner.h === h) return []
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

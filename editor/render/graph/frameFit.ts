import { isImageMime } from '../../model/media'
import { clamp, even, num } from '../../model/numbers'
import type { ClipTransform, EditorClip } from '../../model/types'
import type { ChunkContext } from './chunkContext'
import type { SourceFacts } from '../plan/planOptions'
import { scaledTo } from './footage'

/** How a picture of the main layer gets into the frame. Its grade comes in between: the bars beside it stay black. */
export interface FrameFit {
  /** Gives the picture its size, and cuts off what lies outside the frame. */
  picture: string[]
  bars: string[]
}

interface Size {
  w: number
  h: number
}

/** The size to which the frame is magnified, and the corner of the part that shows. */
interface Zoom extends Size {
  x: number
  y: number
}

/** Fits a clip whole into the frame; `isMoved` leaves its zoom to a later filter. */
export function frameFit(context: ChunkContext, clip: EditorClip, isMoved: boolean): FrameFit {
  const { width, height, options } = context
  const frame = { w: width, h: height }
  const zoom = isMoved ? { ...frame, x: 0, y: 0 } : staticKenBurnsFilter(clip, frame)
  const facts = options.sourceDims?.[clip.id]
  const isImage = isImageMime(clip.mimeType)
  const crop = (size: Size, x: number, y: number) => `crop=${num(size.w)}:${num(size.h)}:${num(x)}:${num(y)}`
  if (!facts) {
    const size = `w='2*round(min(${num(zoom.w)},${num(zoom.h)}*dar)/2)':h='2*round(min(${num(zoom.h)},${num(zoom.w)}/dar)/2)'`
    const whole = [
      scaledTo(`${size}:eval=frame`, facts, isImage),
      `pad=${num(zoom.w)}:${num(zoom.h)}:-1:-1:black@0:eval=frame`,
    ]
    return { picture: [...whole, crop(frame, zoom.x, zoom.y)], bars: [] }
  }

  const inner = innerSize(zoom, facts)
  const across = visiblePart(inner.w, zoom.w, zoom.x, width)
  const down = visiblePart(inner.h, zoom.h, zoom.y, height)
  const shown = { w: across.length, h: down.length }
  const isWhole = shown.w === inner.w && shown.h === inner.h
  const isHidden = across.isHidden || down.isHidden
  return {
    picture: [
      ...wholePicture(inner, facts, isImage),
      ...(isWhole ? [] : [crop(shown, across.from, down.from)]),
    ],
    bars: [
      ...(isHidden ? ['drawbox=color=black:t=fill'] : []),
      ...(shown.w === width && shown.h === height
        ? []
        : [`pad=${num(width)}:${num(height)}:${num(across.at)}:${num(down.at)}:black@0`]),
    ],
  }
}

/**
 * A window can change its size while it is recorded. What follows lies whole where the first picture lay, with black
 * beside it; without `eval` all would be pressed into the first shape.
 */
function wholePicture({ w, h }: Size, facts: SourceFacts, isImage: boolean): string[] {
  if (isImage || facts.hdr) return [scaledTo(`${num(w)}:${num(h)}`, facts, isImage)]
  const isAsBefore = `lt(abs(dar*${num(facts.h)}/${num(facts.w)}-1),0.02)`
  const width = `w='if(${isAsBefore},${num(w)},2*round(min(${num(w)},${num(h)}*dar)/2))'`
  const height = `h='if(${isAsBefore},${num(h)},2*round(min(${num(h)},${num(w)}/dar)/2))'`
  return [
    scaledTo(`${width}:${height}:eval=frame`, facts, isImage),
    `pad=${num(w)}:${num(h)}:-1:-1:black@0:eval=frame`,
  ]
}

/** A picture that nearly fills the frame fills it. */
function innerSize({ w, h }: Size, facts: Size): Size {
  const aspect = facts.w / facts.h
  const inner = { w: even(Math.min(w, h * aspect)), h: even(Math.min(h, w / aspect)) }
  return w - inner.w <= 2 && h - inner.h <= 2 ? { w, h } : inner
}

/** What shows of one side of a picture, which is centred in the magnified frame, and where in the frame that lies. */
function visiblePart(picture: number, magnified: number, windowAt: number, window: number) {
  const start = 2 * Math.floor((magnified - picture) / 4) - windowAt
  const from = clamp(-start, 0, picture - 2)
  const length = clamp(window - start, from + 2, picture) - from
  const isHidden = start >= window || start + picture <= 0
  return { from, length, at: clamp(start + from, 0, window - length), isHidden }
}

export type MainPlace = Pick<ClipTransform, 'xPct' | 'yPct' | 'scale'>

/** Where a main picture lies at a keyframe, or as long as it stands still. A keyframe may say nothing about that. */
export function mainPlace({ transform, keyframes }: EditorClip, keyframe = keyframes?.[0]): MainPlace {
  const { xPct = 50, yPct = 50, scale = 1 } = transform ?? {}
  return { xPct: keyframe?.xPct ?? xPct, yPct: keyframe?.yPct ?? yPct, scale: keyframe?.scale ?? scale }
}

/** A zoom that stands still is made by fitting the picture at its full size, so that it stays sharp. */
export function staticKenBurnsFilter(clip: EditorClip, { w, h }: Size): Zoom {
  const { xPct, yPct, scale } = mainPlace(clip)
  if (scale <= 1.001) return { w, h, x: 0, y: 0 }
  const corner = (size: number, magnified: number, pct: number) =>
    2 * Math.round(clamp(magnified / 2 - (pct / 100) * size, 0, magnified - size) / 2)
  const magnified = { w: even(w * scale), h: even(h * scale) }
  return { ...magnified, x: corner(w, magnified.w, xPct), y: corner(h, magnified.h, yPct) }
}

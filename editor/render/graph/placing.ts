import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import { num } from '../../model/numbers'
import type { EditorClip, Keyframe } from '../../model/types'
import { layerTime, type ChunkContext, type Layer } from './chunkContext'

/** Lays a picture with transparency over another. Its centre is given by expressions of the chunk's time. */
export function placed(
  context: ChunkContext,
  under: string,
  layer: Layer,
  centre: { x: string; y: string },
): string {
  const { graph, span } = context
  const start = layer.first - span.from
  const stream = start === 0 ? layer.stream : graph.chain(layer.stream, [`setpts=PTS+${num(start)}`])
  const corner = `x='${centre.x}-overlay_w/2':y='${centre.y}-overlay_h/2'`
  return graph.chain([under, stream], [`overlay=${corner}:eof_action=pass`])
}

/** Turns a picture about its centre, by keyframes or for good. */
function rotationFilter(context: ChunkContext, layer: Layer, box: { w: number; h: number }): string | null {
  const { keyframes = [], transform } = layer.clip
  const angleOf = ({ rotateDeg = 0 }: Keyframe) => rotateDeg
  const still = keyframes[0]?.rotateDeg ?? transform?.rotateDeg ?? 0
  const turns = keyframes.some(keyframe => angleOf(keyframe) !== still)
  if (!turns && Math.abs(still) <= 0.05) return null
  const degrees = turns
    ? keyframeChannelExpr(keyframes, angleOf, layerTime(context, layer), 'rotation')
    : num(still, 4)
  const side = num(2 * Math.ceil(Math.hypot(box.w, box.h) / 2))
  return `rotate='(${degrees})*PI/180':ow=${side}:oh=${side}:c=black@0`
}

/** Grows and shrinks a picture inside a box that holds it at its largest. Its sides can change by themselves. */
export function growthFilters(
  scale: string | { w: string; h: string },
  relMax: number,
  { w, h }: { w: number; h: number },
) {
  const sides = typeof scale === 'string' ? { w: scale, h: scale } : scale
  const room = (size: number) => size + 4 * Math.ceil((size * (relMax * 1.02 - 1)) / 4)
  const box = { w: room(w), h: room(h) }
  const size = (pixels: number, part: string) => `'max(2,2*ceil(${num(pixels / 2, 2)}*(${part})))'`
  return {
    box,
    filters: [
      `scale=${size(w, sides.w)}:${size(h, sides.h)}:eval=frame`,
      `pad=${num(box.w)}:${num(box.h)}:'(ow-iw)/2':'(oh-ih)/2':black@0:eval=frame`,
    ],
  }
}

/** Changes the size of a layer, if there is a growth, and turns it. */
export function grownAndTurned(
  context: ChunkContext,
  layer: Layer,
  growth: ReturnType<typeof growthFilters> | null,
): string {
  const turn = rotationFilter(context, layer, growth?.box ?? layer)
  return context.graph.chain(layer.stream, [...(growth?.filters ?? []), turn])
}

/** Where a clip's position lies in the frame, as expressions of clip time. */
export function anchorExpr(
  clip: EditorClip,
  { width, height }: ChunkContext,
  time: string,
  still: { xPct: number; yPct: number },
): { x: string; y: string } {
  const along = (read: (keyframe: Keyframe) => number | undefined, pct: number, size: number) => {
    const keyed = clip.keyframes?.filter(keyframe => read(keyframe) !== undefined) ?? []
    if (keyed.length === 0) return num((pct / 100) * size, 2)
    return `(${keyframeChannelExpr(keyed, read, time, 'position')})*${num(size / 100, 4)}`
  }
  return {
    x: along(({ xPct }) => xPct, still.xPct, width),
    y: along(({ yPct }) => yPct, still.yPct, height),
  }
}

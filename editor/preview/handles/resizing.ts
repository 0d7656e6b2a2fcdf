import type { ClipShape } from '../../model/types'

const MIN_START_REACH_PX = 12
const MIN_REACH_PX = 6
const MIN_SHAPE_PCT = 0.3
const MIN_SHAPE_SCALE = 0.02

interface Point {
  x: number
  y: number
}

/** The scale after the pointer has moved to another distance from the layer's position. */
export function draggedScale(scale: number, anchor: Point, press: Point, pointer: Point): number {
  const distance = (to: Point) => Math.hypot(to.x - anchor.x, to.y - anchor.y)
  return (scale * Math.max(MIN_REACH_PX, distance(pointer))) / Math.max(MIN_START_REACH_PX, distance(press))
}

interface ShapeDrag {
  anchor: Point
  pointer: Point
  stage: { width: number; height: number }
  scale: number
  shape: Pick<ClipShape, 'anchor' | 'anchorY'>
  /** The size whose proportion is to be kept. */
  keep: { widthPct: number; heightPct: number } | null
}

/** The size that a shape needs to reach the pointer from where it is anchored. */
export function draggedShapeSize({ anchor, pointer, stage, scale, shape, keep }: ShapeDrag) {
  const reach = (side: string | undefined, distance: number) =>
    side === 'left' || side === 'top'
      ? Math.max(0, distance)
      : side === 'right' || side === 'bottom'
        ? Math.max(0, -distance)
        : 2 * Math.abs(distance)
  const percent = (px: number, of: number) =>
    Math.max(MIN_SHAPE_PCT, (px / of) * 100) / Math.max(MIN_SHAPE_SCALE, scale)

  const widthPct = percent(reach(shape.anchor, pointer.x - anchor.x), stage.width)
  const heightPct = keep
    ? (widthPct * keep.heightPct) / Math.max(MIN_SHAPE_PCT, keep.widthPct)
    : percent(reach(shape.anchorY, pointer.y - anchor.y), stage.height)
  return { widthPct, heightPct }
}

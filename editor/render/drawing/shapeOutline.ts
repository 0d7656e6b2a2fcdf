import type { ShapeKind } from '../../model/types'

export interface Point {
  x: number
  y: number
}

/**
 * Adds a closed path through the points with rounded corners. A corner takes away at most half of each side
 * that meets in it, so neighbours never run into each other.
 */
export function roundedPolygonPath(
  context: CanvasRenderingContext2D,
  points: readonly Point[],
  radius: number,
): void {
  const at = (i: number) => points[i % points.length] ?? { x: 0, y: 0 }
  if (radius <= 0.01) {
    points.forEach(({ x, y }, i) => (i === 0 ? context.moveTo(x, y) : context.lineTo(x, y)))
    context.closePath()
    return
  }
  points.forEach((before, i) => {
    const corner = at(i + 1)
    const after = at(i + 2)
    if (i === 0) context.moveTo((before.x + corner.x) / 2, (before.y + corner.y) / 2)
    const sideIn = Math.hypot(corner.x - before.x, corner.y - before.y)
    const sideOut = Math.hypot(after.x - corner.x, after.y - corner.y)
    const slope = Math.tan(angleBetween(before, corner, after) / 2)
    const cut = Math.min(radius / slope, sideIn / 2, sideOut / 2)
    context.arcTo(corner.x, corner.y, after.x, after.y, cut * slope)
  })
  context.closePath()
}

function angleBetween(a: Point, corner: Point, b: Point): number {
  const [ax, ay, bx, by] = [a.x - corner.x, a.y - corner.y, b.x - corner.x, b.y - corner.y]
  return Math.abs(Math.atan2(ax * by - ay * bx, ax * bx + ay * by))
}

/** Begins a path with the outline of a shape that fills the box. */
export function shapeOutline(
  context: CanvasRenderingContext2D,
  kind: ShapeKind,
  x: number,
  y: number,
  width: number,
  height: number,
  radius: number,
): void {
  context.beginPath()
  if (kind === 'circle') {
    context.ellipse(x + width / 2, y + height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI)
    context.closePath()
    return
  }
  const right = x + width
  const bottom = y + height
  const corners =
    kind === 'triangle'
      ? [
          { x: x + width / 2, y },
          { x: right, y: bottom },
          { x, y: bottom },
        ]
      : [
          { x, y },
          { x: right, y },
          { x: right, y: bottom },
          { x, y: bottom },
        ]
  roundedPolygonPath(context, corners, radius)
}

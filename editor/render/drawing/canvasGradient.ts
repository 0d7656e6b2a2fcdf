/*
 * Turns a stored gradient into a canvas one in two steps: the geometry for its type is made first,
 * then the colour stops are added to it.
 */
import { clamp } from '../../model/numbers'
import type { Gradient } from '../../model/types'

export const radians = (degrees: number) => (degrees * Math.PI) / 180

/** The gradient over a box, as CSS would lay it there. */
export function canvasGradient(
  context: CanvasRenderingContext2D,
  gradient: Gradient,
  x: number,
  y: number,
  width: number,
  height: number,
): CanvasGradient {
  const paint = emptyGradient(context, gradient, x, y, width, height)
  // `addColorStop` throws outside 0 to 1, hence the clamp. Sorting a copy first leaves the
  // caller's stops untouched and keeps stops that clamp to the same end in their proper order.
  for (const { offset, color } of gradient.stops.toSorted((a, b) => a.offset - b.offset))
    paint.addColorStop(clamp(offset, 0, 1), color)
  return paint
}

function emptyGradient(
  context: CanvasRenderingContext2D,
  { type, angleDeg }: Gradient,
  x: number,
  y: number,
  width: number,
  height: number,
): CanvasGradient {
  const cx = x + width / 2
  const cy = y + height / 2
  if (type === 'radial') {
    // Half the diagonal reaches the corners: about 55.9 for a box of 100 by 50. At least one pixel
    // keeps an empty box from giving a radius of zero.
    return context.createRadialGradient(cx, cy, 0, cx, cy, Math.max(1, Math.hypot(width, height) / 2))
  }
  const angle = radians(angleDeg)
  // A canvas counts from three o'clock, CSS from twelve.
  if (type === 'conic') return context.createConicGradient(angle - Math.PI / 2, cx, cy)

  const sin = Math.sin(angle)
  const cos = Math.cos(angle)
  // Half the length of the CSS gradient line, whose ends lie level with the corners. For 100 by 50
  // it is 25 at 0 degrees, running from bottom to top, and 50 at 90 degrees, running from left to
  // right.
  const half = (Math.abs(width * sin) + Math.abs(height * cos)) / 2
  return context.createLinearGradient(cx - sin * half, cy + cos * half, cx + sin * half, cy - cos * half)
}

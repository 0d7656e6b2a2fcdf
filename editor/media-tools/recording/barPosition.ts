import { clamp } from '../../model/numbers'

export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** So much of the bar stays inside the window, whichever side it is pushed to. */
const KEPT_INSIDE = 72
const GAP_BELOW = 48

export function clampBarPosition({ x, y }: Point, bar: Size, viewport: Size): Point {
  const lowestX = KEPT_INSIDE - bar.width
  const highestX = Math.max(lowestX, viewport.width - KEPT_INSIDE)
  const highestY = Math.max(0, viewport.height - bar.height)
  return {
    x: Math.round(clamp(x, lowestX, highestX)),
    y: Math.round(clamp(y, 0, highestY)),
  }
}

/** Where the bar was left, as far as the window still reaches there; else in the middle near the bottom. */
export function restoreBarPosition(stored: string | null | undefined, bar: Size, viewport: Size): Point {
  const first = {
    x: Math.round((viewport.width - bar.width) / 2),
    y: viewport.height - bar.height - GAP_BELOW,
  }
  return clampBarPosition(storedPoint(stored) ?? first, bar, viewport)
}

function storedPoint(text: string | null | undefined): Point | null {
  try {
    const value = JSON.parse(text || 'null') as Partial<Point> | null
    const { x, y } = value ?? {}
    return Number.isFinite(x) && Number.isFinite(y) ? (value as Point) : null
  } catch {
    return null
  }
}

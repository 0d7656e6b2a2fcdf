import type { Area, Display } from '../platform/types'

/** Names the arrangement of monitors, such as `0,0,1920x1080@1|1920,0,2560x1440@1`. */
export function displaySignature(displays: readonly Display[]): string {
  return displays
    .map(display => `${display.bounds.x},${display.bounds.y},${sizeKey(display)}`)
    .sort()
    .join('|')
}

/** Names a kind of display, wherever it stands: displays of one size and scale share their remembered windows. */
export function sizeKey({ bounds, scaleFactor }: Display): string {
  return `${bounds.width}x${bounds.height}@${scaleFactor}`
}

/** The display that shows most of the area. */
export function displayOf(area: Area, displays: readonly Display[]): Display | undefined {
  const shown = (display: Display) => {
    const { width, height } = overlap(area, display.bounds)
    return Math.max(0, width) * Math.max(0, height)
  }
  return [...displays].sort((a, b) => shown(b) - shown(a))[0]
}

/** Size of the common part; negative where the areas lie apart. */
export function overlap(a: Area, b: Area): { width: number; height: number } {
  return {
    width: Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x),
    height: Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y),
  }
}

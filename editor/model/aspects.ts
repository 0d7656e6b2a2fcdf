/*
 * Holds the canvas sizes on offer and finds the named ratio nearest to given dimensions.
 */
import type { AspectKey } from './types'

export const ASPECT_PRESETS: readonly { key: AspectKey; label: string; width: number; height: number }[] = [
  { key: '16:9', label: 'Wide 16:9', width: 1920, height: 1080 },
  { key: '9:16', label: 'Portrait 9:16', width: 1080, height: 1920 },
  { key: '1:1', label: 'Square 1:1', width: 1080, height: 1080 },
  { key: '4:5', label: 'Social 4:5', width: 1080, height: 1350 },
  { key: '21:9', label: 'Cinema 21:9', width: 2560, height: 1080 },
]

/** Earlier ones win a tie. */
const RATIOS = {
  '16:9': 16 / 9,
  '9:16': 9 / 16,
  '1:1': 1,
  '4:3': 4 / 3,
  '3:4': 3 / 4,
  '4:5': 4 / 5,
  '21:9': 21 / 9,
}
type NamedAspect = keyof typeof RATIOS

export function closestAspectKey(width: number, height: number): NamedAspect {
  let nearest: NamedAspect = '16:9'
  for (const key of Object.keys(RATIOS) as NamedAspect[]) {
    // The strict comparison keeps the earlier key on a tie. 1000 × 800 is 1.25, which is 0.083
    // from 4:3 and 0.25 from 1:1, so 4:3 wins. With a height of 0 nothing is nearer, and 16:9
    // stays.
    if (Math.abs(RATIOS[key] - width / height) < Math.abs(RATIOS[nearest] - width / height)) nearest = key
  }
  return nearest
}

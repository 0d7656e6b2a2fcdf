import type { AspectKey } from '../../model/types'

const aspects: [AspectKey, number][] = [
  ['16:9', 16 / 9],
  ['9:16', 9 / 16],
  ['1:1', 1],
  ['4:5', 4 / 5],
  ['21:9', 21 / 9],
]
const resolutions = [480, 720, 1080, 1440, 2160]

export function nearestAspectKey(width?: number, height?: number): AspectKey {
  if (!width || !height) return '16:9'
  return nearest(aspects, ([, ratio]) => Math.abs(ratio - width / height))[0]
}

/** The smaller side as people name it, such as 1080. */
export function nearestResolution(width?: number, height?: number): number {
  const smaller = Math.min(width || 1920, height || 1080)
  return nearest(resolutions, lines => Math.abs(lines - smaller))
}

/** The export setting's form of it, such as "1080p". */
export function resolutionLabel(width?: number, height?: number): string {
  return `${nearestResolution(width, height)}p`
}

/** The first of those that are equally near. */
function nearest<T>(choices: T[], distance: (choice: T) => number): T {
  return choices.reduce((best, choice) => (distance(choice) < distance(best) ? choice : best))
}

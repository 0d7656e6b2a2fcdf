import { times } from './numbers'

/** A line through evenly spaced samples of a function of 0..1, as the text of an SVG path. */
export function sampledPath(
  steps: number,
  pointAt: (position: number) => readonly [x: number, y: number],
): string {
  const points = times(steps + 1, i =>
    pointAt(i / steps)
      .map(value => value.toFixed(2))
      .join(','),
  )
  return `M ${points.join(' L ')}`
}

import { fadeCurveSamples } from '../../model/sound/fades'

/** Shorter fades are not drawn. */
export const VISIBLE_FADE_PX = 1

/** The line of a fade and the area that it darkens, as SVG paths. */
export function fadeShape(
  edge: 'in' | 'out',
  widthPx: number,
  heightPx: number,
  fadePx: number,
  curve: string | undefined,
): { line: string; area: string } {
  const height = Math.max(1, heightPx)
  const points = fadeCurveSamples(curve).map(({ t, g }) => {
    const x = edge === 'in' ? t * fadePx : widthPx - t * fadePx
    return `${x.toFixed(1)},${((1 - g) * height).toFixed(1)}`
  })
  const line = `M ${points.join(' L ')}`
  return { line, area: `${line} L ${(edge === 'in' ? 0 : widthPx).toFixed(1)},0.0 Z` }
}

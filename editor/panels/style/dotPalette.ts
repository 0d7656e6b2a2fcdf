import { parseColor } from '../../model/look/color'

export const DOT_PALETTE: readonly string[] = [
  '#FFFFFF',
  '#0D0D14',
  '#E5484D',
  '#F76B15',
  '#F5B914',
  '#30A46C',
  '#14B8A9',
  '#0D44E1',
  '#3E63DD',
  '#8E4EC6',
  '#E93D82',
  '#9BA1A6',
]

const DARKEST_LUMA = 60

/** Whether a mark on the colour must be light. */
export function isDarkDot(color: string): boolean {
  const [r, g, b] = parseColor(color)
  return (299 * r + 587 * g + 114 * b) / 1000 < DARKEST_LUMA
}

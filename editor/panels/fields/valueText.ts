import { roundTo } from '../../model/numbers'

/** How a number is written beside its slider. */
export interface ValueFormat {
  /** What is shown is the value times this: 100 for per cent. */
  factor?: number
  decimals?: number
  /** Keeps the zeros at the end of the decimals. */
  fixed?: boolean
  unit?: string
  /** A plus in front of positive numbers. */
  signed?: boolean
  /** Stands for a value of exactly 0. */
  zero?: string
}

/** For values in milliseconds. */
export const SECONDS: ValueFormat = { factor: 0.001, decimals: 2, fixed: true, unit: 's' }

export function plainNumber(value: number, { factor = 1, decimals = 0, fixed }: ValueFormat): string {
  const text = (value * factor).toFixed(decimals)
  return fixed ? text : String(Number(text))
}

export function valueText(value: number, format: ValueFormat): string {
  if (value === 0 && format.zero !== undefined) return format.zero
  const sign = format.signed && value > 0 ? '+' : ''
  return `${sign}${plainNumber(value, format)}${format.unit ?? ''}`
}

/** What somebody typed, as a value; null when it is no number. An empty field means 0. */
export function parseValue(text: string, { factor = 1 }: ValueFormat): number | null {
  const typed = text.trim().replace(',', '.').replace('−', '-')
  if (typed === '') return 0
  const number = /^[+-]?(\d+\.?\d*|\.\d+)/.exec(typed)
  return number ? roundTo(Number(number[0]) / factor, 6) : null
}

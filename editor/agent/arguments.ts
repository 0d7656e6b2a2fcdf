import { refuseTool, type ToolArguments } from './toolRecord'

/** Readers of single arguments. None converts: what is of another type counts as not given. */

export function optionalString(args: ToolArguments, key: string): string | undefined {
  const value = args[key]
  return typeof value === 'string' && value !== '' ? value : undefined
}

/** No film is longer, in milliseconds. */
const LARGEST_NUMBER = 24 * 60 * 60 * 1000

export function optionalNumber(args: ToolArguments, key: string): number | undefined {
  const value = args[key]
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined
  if (Math.abs(value) <= LARGEST_NUMBER) return value
  return refuseTool(`\`${key}\` is out of all proportion. Times are milliseconds on the timeline.`)
}

export function optionalBoolean(args: ToolArguments, key: string): boolean | undefined {
  const value = args[key]
  return typeof value === 'boolean' ? value : undefined
}

export function requireString(args: ToolArguments, key: string): string {
  return optionalString(args, key) ?? refuseTool(`\`${key}\` is required and must be a non-empty string.`)
}

export function requireNumber(args: ToolArguments, key: string): number {
  return optionalNumber(args, key) ?? refuseTool(`\`${key}\` is required and must be a number.`)
}

/** The texts of a list; none when it is no list. */
export function stringsIn(args: ToolArguments, key: string): string[] {
  const value = args[key]
  return Array.isArray(value) ? value.filter(entry => typeof entry === 'string') : []
}

export const isGiven = (args: ToolArguments, key: string) => Object.hasOwn(args, key)

/** The numbers among the arguments, under the names that the editor has for them. */
export function numbersIn<Field extends string>(
  args: ToolArguments,
  names: Record<string, Field>,
): Partial<Record<Field, number>> {
  const found: Partial<Record<Field, number>> = {}
  for (const [key, field] of Object.entries(names)) {
    const value = optionalNumber(args, key)
    if (value !== undefined) found[field] = value
  }
  return found
}

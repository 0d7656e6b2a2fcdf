import { clamp } from '../numbers'

/**
 * Readers of stored records. A reader answers a clean copy of what it is given, or undefined when that is
 * damaged. Whoever reads a record drops a damaged optional part and gives up only without a needed one.
 */
export type Reader<T> = (value: unknown) => T | undefined

type FieldReaders<T> = { [K in keyof T]-?: Reader<Exclude<T[K], undefined>> }

export const text: Reader<string> = value => (typeof value === 'string' ? value : undefined)
export const name: Reader<string> = value => text(value) || undefined
export const flag: Reader<boolean> = value => (typeof value === 'boolean' ? value : undefined)
export const number: Reader<number> = value => (Number.isFinite(value) ? (value as number) : undefined)

export function only<const T>(...values: T[]): Reader<T> {
  return value => values.find(known => known === value)
}

/** Numbers outside of the limits are brought to the nearer one. */
export function within(min: number, max = Infinity): Reader<number> {
  return value => {
    const read = number(value)
    return read === undefined ? undefined : clamp(read, min, max)
  }
}

export function above(limit: number): Reader<number> {
  return value => {
    const read = number(value)
    return read !== undefined && read > limit ? read : undefined
  }
}

export function orNull<T>(read: Reader<T>): Reader<T | null> {
  return value => (value === null ? null : read(value))
}

/** Damaged entries are left out. */
export function listOf<T>(read: Reader<T>): Reader<T[]> {
  return value =>
    Array.isArray(value)
      ? value.flatMap(part => {
          const entry = read(part)
          return entry === undefined ? [] : [entry]
        })
      : undefined
}

export function mapOf<T>(read: Reader<T>): Reader<Record<string, T>> {
  return value => (isRecord(value) ? copyFields(value, () => read) : undefined)
}

/** What belongs to other versions of the editor is kept as it is, as far as it can be saved again. */
export const anything: Reader<unknown> = value => {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return value
  if (typeof value === 'number') return number(value)
  if (Array.isArray(value)) return value.map(part => anything(part) ?? null)
  return isRecord(value) ? copyFields(value, () => anything) : undefined
}

/** A record with these fields, and any others it has. Those without a default are needed when listed. */
export function record<T extends object>(
  fields: FieldReaders<T>,
  needed: readonly (keyof T & string)[] = [],
  defaults: () => Partial<T> = () => ({}),
): Reader<T> {
  const readerOf = (key: string) => (Object.hasOwn(fields, key) ? fields[key as keyof T] : anything)
  return value => {
    if (!isRecord(value)) return undefined
    const copy: Record<string, unknown> = copyFields<unknown>(value, readerOf)
    for (const [key, standard] of Object.entries(defaults())) copy[key] ??= standard
    return needed.every(key => copy[key] !== undefined) ? (copy as T) : undefined
  }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function copyFields<T>(
  source: Record<string, unknown>,
  readerOf: (key: string) => Reader<T>,
): Record<string, T> {
  const copy: Record<string, T> = {}
  for (const [key, value] of Object.entries(source)) {
    if (key === '__proto__') continue // assigning it would change the record's prototype
    const read = readerOf(key)(value)
    if (read !== undefined) copy[key] = read
  }
  return copy
}

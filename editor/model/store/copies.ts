import { toRaw } from 'vue'

/**
 * A deep copy without reactivity. Like JSON it leaves out fields that are undefined, so that a field taken
 * away and a field that never was are the same.
 */
export function copyOf<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  const source = toRaw(value)
  if (Array.isArray(source)) return source.map(copyOf) as T
  const copy: Record<string, unknown> = {}
  for (const [key, part] of Object.entries(source)) if (part !== undefined) copy[key] = copyOf(part)
  return copy as T
}

/** Whether two records hold the same values, at any depth. */
export function sameContent(one: unknown, other: unknown): boolean {
  const a = toRaw(one)
  const b = toRaw(other)
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((part, i) => sameContent(part, b[i]))
  }
  const left = a as Record<string, unknown>
  const right = b as Record<string, unknown>
  for (const key in left) if (!sameContent(left[key], right[key])) return false
  for (const key in right) if (right[key] !== undefined && left[key] === undefined) return false
  return true
}

/** Sets copies of the given fields; those given as undefined are removed. */
export function assignFields<T extends object>(target: T, patch: Partial<T>): void {
  const record = target as Record<string, unknown>
  for (const [key, value] of Object.entries(patch)) {
    if (value === undefined) delete record[key]
    else record[key] = copyOf(value)
  }
}

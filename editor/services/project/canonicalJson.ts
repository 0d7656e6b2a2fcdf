const writtenKeys = new Map<string, string>()

/**
 * Compact JSON whose object keys stand in the order of their UTF-16 units, so that equal values give equal
 * text. Hashes of it are stored: the text must never change for the same value.
 */
export function canonicalJson(value: unknown): string {
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : 'null'
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`
  return writeRecord(value as Record<string, unknown>)
}

function writeRecord(record: Record<string, unknown>): string {
  let text = ''
  for (const key of Object.keys(record).sort()) {
    const value = record[key]
    if (value === undefined) continue
    text += `${text ? ',' : ''}${writeKey(key)}:${canonicalJson(value)}`
  }
  return `{${text}}`
}

/** A composition repeats the same few field names thousands of times. */
function writeKey(key: string): string {
  let written = writtenKeys.get(key)
  if (written === undefined) {
    written = JSON.stringify(key)
    if (writtenKeys.size < 1000) writtenKeys.set(key, written)
  }
  return written
}

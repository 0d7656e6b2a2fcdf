/**
 * Compact JSON whose object keys stand in the order of their UTF-16 units, so that equal values give equal
 * text. Hashes of it are stored: the text must never change for the same value.
 */
export function canonicalJson(value: unknown): string {
  let text = ''
  writeCanonicalJson(value, piece => void (text += piece))
  return text
}

/** Gives the text piece by piece, for those who need not hold all of it. */
export function writeCanonicalJson(value: unknown, write: (piece: string) => void): void {
  if (typeof value === 'string') write(writeText(value))
  else if (typeof value === 'number') write(Number.isFinite(value) ? String(value) : 'null')
  else if (typeof value !== 'object' || value === null) write(JSON.stringify(value) ?? 'null')
  else if (Array.isArray(value)) writeList(value, write)
  else writeRecord(value as Record<string, unknown>, write)
}

const plainText = /^[ !#-[\]-~]*$/

function writeText(text: string): string {
  return plainText.test(text) ? `"${text}"` : JSON.stringify(text)
}

function writeList(list: unknown[], write: (piece: string) => void): void {
  write('[')
  for (let i = 0; i < list.length; i++) {
    if (i > 0) write(',')
    writeCanonicalJson(list[i], write)
  }
  write(']')
}

function writeRecord(record: Record<string, unknown>, write: (piece: string) => void): void {
  let isFirst = true
  for (const { key, opening, following } of sortedKeys(record)) {
    const value = record[key]
    if (value === undefined) continue
    write(isFirst ? opening : following)
    isFirst = false
    writeCanonicalJson(value, write)
  }
  write(isFirst ? '{}' : '}')
}

interface WrittenKey {
  key: string
  /** `{"key":` and `,"key":` */
  opening: string
  following: string
}

/** A project holds thousands of records with the same few sets of fields; sorting them was most of the work. */
const knownOrders = new Map<string, WrittenKey[]>()

function sortedKeys(record: Record<string, unknown>): WrittenKey[] {
  const keys = Object.keys(record)
  const fields = keys.join('\n')
  const known = knownOrders.get(fields)
  if (known?.length === keys.length) return known
  const order = keys.sort().map(key => {
    const written = `${JSON.stringify(key)}:`
    return { key, opening: `{${written}`, following: `,${written}` }
  })
  const isPlain = !keys.some(key => key.includes('\n')) // else other fields could read the same when joined
  if (isPlain && knownOrders.size < 1000) knownOrders.set(fields, order)
  return order
}

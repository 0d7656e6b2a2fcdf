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

interface Shape {
  /** As they stand in the record. */
  keys: string[]
  order: WrittenKey[]
}

/** A project holds thousands of records with the same few sets of fields; sorting them was most of the work. */
const knownShapes = new Map<number, Shape[]>()
const MOST_OF_A_LENGTH = 30

function sortedKeys(record: Record<string, unknown>): WrittenKey[] {
  const keys = Object.keys(record)
  const shapes = knownShapes.get(keys.length) ?? []
  for (const shape of shapes) if (isSame(keys, shape.keys)) return shape.order
  const order = keys.toSorted().map(key => {
    const written = `${JSON.stringify(key)}:`
    return { key, opening: `{${written}`, following: `,${written}` }
  })
  if (shapes.length < MOST_OF_A_LENGTH) knownShapes.set(keys.length, [...shapes, { keys, order }])
  return order
}

function isSame(keys: string[], others: string[]): boolean {
  for (let i = 0; i < keys.length; i++) if (keys[i] !== others[i]) return false
  return true
}

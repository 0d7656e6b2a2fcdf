/**
 * How a value with byte arrays in it travels: as JSON in which each of them is replaced by its number, and
 * the byte arrays beside it. Both functions also run in the page, so they use nothing from outside.
 */
export function takeBytesOut(value: unknown, parts: (Uint8Array | Blob)[]): unknown {
  if (typeof value === 'function' || typeof value === 'symbol') {
    throw new TypeError(`A ${typeof value} cannot be sent`)
  }
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Blob) return { '\0bytes': parts.push(value) - 1 }
  if (ArrayBuffer.isView(value)) {
    return { '\0bytes': parts.push(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) - 1 }
  }
  if (Array.isArray(value)) return value.map(item => takeBytesOut(item, parts))
  if ('toJSON' in value) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, takeBytesOut(item, parts)]))
}

/** Puts the bytes back into their places, in the value itself. */
export function putBytesBack(value: unknown, parts: readonly unknown[]): unknown {
  if (parts.length === 0 || typeof value !== 'object' || value === null) return value
  const holder = value as Record<string, unknown>
  const place = holder['\0bytes']
  if (typeof place === 'number') return parts[place]
  for (const key of Object.keys(holder)) holder[key] = putBytesBack(holder[key], parts)
  return value
}

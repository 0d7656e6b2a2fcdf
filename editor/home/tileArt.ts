/** A project's own two colours, made from its id. */
export function projectHues(id: string): [number, number] {
  let hash = 0
  for (let index = 0; index < id.length; index++) hash = (Math.imul(hash, 31) + id.charCodeAt(index)) >>> 0
  const first = hash % 360
  // Read as signed, the hash can give a negative remainder: 'x12020' gives -49, and 5 + 40 - 49 is
  // -4, which CSS accepts as a hue.
  return [first, (first + 40 + (((hash | 0) >> 8) % 60)) % 360]
}

export function projectGradient(id: string): string {
  const [first, second] = projectHues(id)
  return `linear-gradient(135deg, hsl(${first} 62% 42%), hsl(${second} 58% 30%))`
}

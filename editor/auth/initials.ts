/** Of the first two words. */
export function initialsOf(name: string): string {
  const words = name.split(/\s+/).filter(Boolean).slice(0, 2)
  return words.map(word => Array.from(word)[0]?.toUpperCase()).join('')
}

/**
 * Cuts a name to what every file system takes, with room for an ending. They count bytes, and most letters of the world
 * take two or three.
 */
export function cutName(name: string, mostLetters = Infinity, mostBytes = 200): string {
  const short = Array.from(name).slice(0, mostLetters).join('')
  return short.slice(0, new TextEncoder().encodeInto(short, new Uint8Array(mostBytes)).read)
}

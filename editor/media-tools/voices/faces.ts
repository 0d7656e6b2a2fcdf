/** The round letters of voices differ a little from those of characters. */
const LOOKS = {
  voice: { saturation: 70, turn: 40 },
  character: { saturation: 68, turn: 45 },
}

/** A background that goes with an id, whatever name its owner has. */
export function faceColours(id: string, kind: keyof typeof LOOKS): string {
  const { saturation, turn } = LOOKS[kind]
  let hue = 0
  for (let at = 0; at < id.length; at++) hue = (hue * 31 + id.charCodeAt(at)) % 360
  const colour = (angle: number, lightness: number) => `hsl(${angle}, ${saturation}%, ${lightness}%)`
  return `linear-gradient(135deg, ${colour(hue, 52)}, ${colour((hue + turn) % 360, 42)})`
}

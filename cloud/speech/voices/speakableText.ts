/** Signs that the engine doesn't know, and how it reads the same. */
const readAs: [RegExp, string][] = [
  [/[‘’‛′]/g, "'"],
  [/[“”„«»″]/g, '"'],
  [/…/g, '.'],
  [/\s*[–—]\s*/g, ', '],
  [/&/g, ' and '],
  [/€\s?([\d.,]*\d)/g, '$1 euros'],
  [/£\s?([\d.,]*\d)/g, '$1 pounds'],
  [/ß/g, 'ss'],
  [/æ/gi, 'ae'],
  [/ø/gi, 'o'],
]

/** A line as the engine can read it: plain letters, without accents. Empty when it holds nothing to say. */
export function speakableText(text: string): string {
  const read = readAs.reduce((line, [sign, words]) => line.replace(sign, words), text)
  const plain = read
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '') // accents, which now stand alone
    .replace(/[^\x20-\x7e]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return /[a-z\d]/i.test(plain) ? plain : ''
}

import type { HeardWord } from './recogniser'

interface CaptionLine extends HeardWord {
  words: HeardWord[]
}

/** What is read at one glance. */
const longestLine = 38
const longestLineMs = 5000
const pauseMs = 450
/** A line stays for a moment after its last word, unless the next one comes or the film ends. */
const lingerMs = 250

/** Puts words together to lines that break at pauses and are of about the same length between them. */
export function captionLines(words: readonly HeardWord[], filmEndMs: number): CaptionLine[] {
  const lines = phrases(words).flatMap(evenLines)
  return lines.map((line, index) => {
    const last = line.at(-1)?.endMs ?? 0
    const next = lines[index + 1]?.[0]?.startMs ?? filmEndMs
    return {
      startMs: line[0]?.startMs ?? 0,
      endMs: Math.max(last, Math.min(last + lingerMs, next)),
      text: textOf(line),
      words: line,
    }
  })
}

const textOf = (words: readonly HeardWord[]) => words.map(({ text }) => text).join(' ')

function phrases(words: readonly HeardWord[]): HeardWord[][] {
  const found: HeardWord[][] = []
  for (const word of words) {
    const phrase = found.at(-1)
    if (phrase && word.startMs - (phrase.at(-1)?.endMs ?? 0) < pauseMs) phrase.push(word)
    else found.push([word])
  }
  return found
}

function evenLines(phrase: HeardWord[]): HeardWord[][] {
  const spokenMs = (phrase.at(-1)?.endMs ?? 0) - (phrase[0]?.startMs ?? 0)
  const length = textOf(phrase).length
  const count = Math.max(Math.ceil(length / longestLine), Math.ceil(spokenMs / longestLineMs))
  const lines: HeardWord[][] = [[]]
  let written = 0
  for (const word of phrase) {
    // A word belongs to the line that its middle falls into.
    const line = Math.floor(((written + word.text.length / 2) / length) * count)
    if (line >= lines.length) lines.push([])
    lines.at(-1)?.push(word)
    written += word.text.length + 1
  }
  return lines
}

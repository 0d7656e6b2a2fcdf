import type { HeardWord } from './recogniser'
import type { Stretch } from './speechStretches'

/** The engine takes a soft first consonant for silence; a word is moved forward to where it sounds, by this much at most. */
const longestOnset = 25

/** The words, each first one of a stretch from where that begins. */
export function fromTheirOnsets(words: readonly HeardWord[], stretches: readonly Stretch[]): HeardWord[] {
  const onsetOf = ({ startMs }: HeardWord, index: number) => {
    const spokenBeforeMs = words[index - 1]?.endMs ?? 0
    const stretch = stretches.findLast(({ from }) => 10 * from <= startMs)
    const onsetMs = 10 * (stretch?.from ?? 0)
    return stretch && onsetMs >= spokenBeforeMs && startMs - onsetMs <= 10 * longestOnset ? onsetMs : startMs
  }
  return words.map((word, index) => ({ ...word, startMs: onsetOf(word, index) }))
}

/*
 * Works out what a moving caption shows at a given time, as spans with classes and styles.
 * `captionWordIndex` finds the current word; the style `pop` then shows that word alone, while
 * other styles place all words by line and offset in em and mark the current one by class.
 */
import type { CaptionLines } from '../../model/text/captionLines'
import type { CaptionAnim, CaptionWord } from '../../model/types'
import { LINE_HEIGHT } from '../../render/drawing/letters'
import type { PreviewText } from '../stageContract'

/** Index of the word that is being spoken, or −1. An emoji counts only where it stands alone. */
export function captionWordIndex({ words, style }: CaptionAnim, clipMs: number): number {
  let current = -1
  for (const [i, word] of words.entries()) {
    if (word.emoji && style !== 'pop') continue
    // Relies on words sorted by start. With starts at 0, 400 and 900, a time of 500 gives index 1,
    // and a word stays current until the next begins.
    if (word.startMs > clipMs) break
    current = i
  }
  return current
}

function classOf(word: CaptionWord, isCurrent: boolean, style: string, clipMs: number): string {
  const classes = ['epv-capword']
  if (isCurrent && style === 'karaoke') classes.push('epv-capword--hl')
  if (isCurrent && style === 'pill') classes.push('epv-capword--pill')
  if (word.emoji) classes.push('epv-capword--emoji')
  // An emoji waits for its own start, whichever word is current.
  if (word.emoji && clipMs < word.startMs) classes.push('epv-capword--wait')
  return classes.join(' ')
}

/** A moving caption at a time of its clip. */
export function captionView(caption: CaptionLines, clipMs: number): PreviewText['caption'] {
  const { style, highlight, words, lineWEm, lineCount } = caption
  const current = captionWordIndex(caption, clipMs)
  if (style === 'pop') {
    // Before the first word the index is −1, so the first word is shown early; a caption without
    // words gives null.
    const word = words[Math.max(0, current)]
    if (!word) return null
    const className = word.emoji ? 'epv-cappop epv-capword--emoji' : 'epv-cappop'
    return { style, lineStyle: {}, spans: [{ text: word.text, className, style: { color: highlight } }] }
  }
  return {
    style,
    lineStyle: {
      width: `${lineWEm}em`,
      height: `${lineCount * LINE_HEIGHT}em`,
      '--cap-highlight': highlight || '#ffd400',
    },
    spans: words.map((word, i) => ({
      text: word.text,
      className: classOf(word, i === current, style, clipMs),
      style: { left: `${word.xEm}em`, top: `${word.line * LINE_HEIGHT}em` },
    })),
  }
}

import type { CaptionAnim, CaptionWord, EditorClip } from '../types'
import { roomInEm } from './lineBreaks'

/** A moving caption as a frame shows it, with the line that each word is on. */
export interface CaptionLines extends CaptionAnim {
  words: (CaptionWord & { line: number })[]
  lineCount: number
}

/** How far the mark behind a spoken word reaches beyond it at each side. */
const MARK_REACH_EM = 0.24

/**
 * The words of a moving caption, in as many lines as the frame's width asks for; the shorter ones stand in the middle.
 * They are kept as one long line, so that the same caption fits into every shape of the film.
 */
export function captionLines(
  clip: Pick<EditorClip, 'text' | 'keyframes'>,
  caption: CaptionAnim,
  frame: { width: number; height: number },
): CaptionLines {
  const widest = roomInEm(clip, frame) - 2 * MARK_REACH_EM
  const lines: CaptionWord[][] = []
  for (const word of caption.words) {
    const line = lines.at(-1)
    const startEm = line?.[0]?.xEm ?? 0
    const isSingle = caption.style === 'pop' // its words stand alone, one after the other
    if (line && (isSingle || word.xEm + word.wEm - startEm <= widest)) line.push(word)
    else lines.push([word])
  }
  if (lines.length <= 1) {
    return { ...caption, words: caption.words.map(word => ({ ...word, line: 0 })), lineCount: 1 }
  }
  const widths = lines.map(line => endOf(line) - (line[0]?.xEm ?? 0))
  const lineWEm = Math.max(...widths)
  const words = lines.flatMap((line, i) => {
    const shiftEm = (lineWEm - (widths[i] ?? 0)) / 2 - (line[0]?.xEm ?? 0)
    return line.map(word => ({ ...word, xEm: word.xEm + shiftEm, line: i }))
  })
  return { ...caption, words, lineWEm, lineCount: lines.length }
}

const endOf = (line: readonly CaptionWord[]) => Math.max(...line.map(({ xEm, wEm }) => xEm + wEm))

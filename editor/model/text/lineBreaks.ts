import { clamp } from '../numbers'
import type { EditorClip } from '../types'
import { fontFamilyCss } from './fonts'
import { textMeasureContext } from './measure'

const REFERENCE_PX = 100

/** How far the label of a text reaches beyond it at each side, in units of the font size. */
const LABEL_REACH_EM = 0.5

/** East Asian writing can break between any two characters, but not before a closing mark. */
const CHARACTER = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}][、。，．！？：；）」』】…ー]*/u
  .source
/** Between these, a line can be broken. */
const PIECES = new RegExp(`${CHARACTER}\\s*|(?:(?!${CHARACTER})[^\\s-])+[\\s-]*|[\\s-]+`, 'gu')

/** The frame's width in units of a text's font size; of one that grows, of its largest. */
export function roomInEm(
  { text, keyframes = [] }: Pick<EditorClip, 'text' | 'keyframes'>,
  frame: { width: number; height: number },
): number {
  const sizes = keyframes.flatMap(({ fontSizePct }) => fontSizePct ?? [])
  const sizePct = sizes.length > 0 ? Math.max(...sizes) : (text?.fontSizePct ?? 0)
  const roomEm = (100 * frame.width) / (Math.max(0.1, sizePct) * frame.height)
  return roomEm - (text?.background ? 2 * LABEL_REACH_EM : 0)
}

/**
 * The words of a title, with further breaks in lines that are wider than the frame. The stage and every export ask
 * here, so they have the same lines. A title that grows is broken for its largest size, and keeps its lines.
 */
export function wrappedText(
  clip: Pick<EditorClip, 'text' | 'keyframes'>,
  frame: { width: number; height: number },
): string {
  const { text } = clip
  const context = textMeasureContext()
  if (!text || !context) return text?.content ?? ''
  const widest = roomInEm(clip, frame) * REFERENCE_PX

  const weight = `${text.italic ? 'italic ' : ''}${text.bold ? '700' : '400'}`
  context.font = `${weight} ${REFERENCE_PX}px '${fontFamilyCss(text.fontFamily)}', sans-serif`
  const fits = (line: string) => context.measureText(line.trimEnd()).width <= widest
  return text.content
    .split('\n')
    .flatMap(line => (fits(line) ? [line] : broken(line, fits)))
    .join('\n')
}

function broken(line: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = []
  let current = ''
  for (const piece of line.match(PIECES) ?? []) {
    // A word that is wider than the frame has to be broken somewhere.
    for (const part of fits(piece) ? [piece] : Array.from(piece)) {
      if (current && !fits(current + part)) {
        lines.push(current.trimEnd())
        current = ''
      }
      current += part
    }
  }
  return [...lines, current]
}

/** The part of a text that a typewriter has written. */
export function typedText(content: string, typed: number): string {
  const characters = Array.from(content)
  return characters.slice(0, Math.ceil(clamp(typed, 0, 1) * characters.length)).join('')
}

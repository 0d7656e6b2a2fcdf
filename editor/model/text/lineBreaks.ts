import { clamp } from '../numbers'
import type { ClipText, EditorClip } from '../types'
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

/** How each text was last broken. The stage asks in every frame, and a text may be as long as a book. */
let lastWraps = new WeakMap<ClipText, { content: string; font: string; widest: number; wrapped: string }>()

/** Letters get other widths once their font is there; before the stage hears of it and draws again. */
globalThis.document?.fonts?.addEventListener('loadingdone', () => (lastWraps = new WeakMap()), {
  capture: true,
})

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
  const { content } = text
  const widest = roomInEm(clip, frame) * REFERENCE_PX
  const weight = `${text.italic ? 'italic ' : ''}${text.bold ? '700' : '400'}`
  const font = `${weight} ${REFERENCE_PX}px '${fontFamilyCss(text.fontFamily)}', sans-serif`
  const last = lastWraps.get(text)
  if (last?.content === content && last.font === font && last.widest === widest) return last.wrapped

  context.font = font
  const widthOf = (words: string) => context.measureText(words).width
  const wrapped = content
    .split('\n')
    .flatMap(line => broken(line, widest, widthOf))
    .join('\n')
  lastWraps.set(text, { content, font, widest, wrapped })
  return wrapped
}

/** Letters stand a little closer or wider than their words say alone, but never by this much. */
const SURE_PART = 0.8

function broken(line: string, widest: number, widthOf: (words: string) => number): string[] {
  const fits = (words: string) => widthOf(words.trimEnd()) <= widest
  if (fits(line)) return [line]

  // Measuring is slow, and words come again.
  const widths = new Map<string, number>()
  function knownWidth(part: string): number {
    const width = widths.get(part) ?? widthOf(part)
    widths.set(part, width)
    return width
  }

  const lines: string[] = []
  let current = ''
  let roughWidth = 0
  for (const piece of line.match(PIECES) ?? []) {
    // A word that is wider than the frame has to be broken somewhere.
    for (const part of knownWidth(piece) <= widest || fits(piece) ? [piece] : Array.from(piece)) {
      roughWidth += knownWidth(part)
      if (current && roughWidth > SURE_PART * widest && !fits(current + part)) {
        lines.push(current.trimEnd())
        current = ''
        roughWidth = knownWidth(part)
      }
      current += part
    }
  }
  return [...lines, current]
}

/** The part of a text that a typewriter has written. */
export function typedText(content: string, typed: number): string {
  if (typed >= 1) return content
  const characters = Array.from(content)
  return characters.slice(0, Math.ceil(clamp(typed, 0, 1) * characters.length)).join('')
}

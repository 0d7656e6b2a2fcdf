import { fxEasedProgress } from '../../model/fx/levels'
import { fxDirection } from '../../model/fx/span'
import { fillAt } from '../../model/look/fill'
import { layerEffectsAt } from '../../model/look/layerEffects'
import { channelAt } from '../../model/motion/keyframes'
import { times } from '../../model/numbers'
import { fontFamilyCss } from '../../model/text/fonts'
import { typedText, wrappedText } from '../../model/text/lineBreaks'
import type { CaptionAnim, ClipText, EditorClip, FxSpan, Gradient, LayerEffects } from '../../model/types'
import { lookSlices } from './segmentByLook'

/** One picture of a text, with all that its drawing depends on. Lengths are pixels. */
export type TextPatchSpec = TextLook & {
  startMs: number
  endMs: number
} & (
    | { lines: { text: string; color: string }[]; words?: undefined }
    | { words: PlacedWord[]; lineW: number; lines?: undefined }
  )

interface TextLook {
  font: string
  fontPx: number
  bold: boolean
  italic: boolean
  align: 'left' | 'center' | 'right'
  background: string | null
  gradient: Gradient | null
  effects?: LayerEffects
  /** One percent of the picture height. */
  unitPx: number
}

export interface PlacedWord {
  text: string
  /** From the line's left edge. */
  x: number
  w: number
  color: string
  /** Colour of a label under the word. */
  chip?: string
  emoji?: boolean
  shadow: boolean
}

const CHIP_INK = '#101014'

const MOST_SLICES = 120
const MOST_TYPED = 120

/** The pictures that a text clip needs: one if it stands still, else one for each of its looks. */
export function textPatchSpecs(clip: EditorClip, width: number, height: number): TextPatchSpec[] {
  const { text, startMs, durationMs } = clip
  if (!text) return []
  const span = { startMs, endMs: startMs + durationMs }
  if (text.captionAnim?.words.length) return captionPieces(clip, text, text.captionAnim, height)
  if (!text.content.trim()) return []

  const written = wrappedText(clip, { width, height })
  const pieceAt = (localMs: number, content = written) => {
    const { color } = fillAt(clip, localMs)
    return {
      ...lookAt(clip, text, height, localMs),
      lines: content.split('\n').map(line => ({ text: line, color })),
    }
  }
  if (isAnimated(clip)) {
    return lookSlices(clip, MOST_SLICES).map(({ localMs, ...slice }) => ({ ...pieceAt(localMs), ...slice }))
  }
  const typewriter = clip.fx?.find(({ type }) => type === 'typewriter')
  if (!typewriter) return [{ ...pieceAt(0), ...span }]
  return typedPieces(clip, typewriter, written).map(({ content, ...piece }) => ({
    ...pieceAt(0, content),
    ...piece,
  }))
}

function lookAt(clip: EditorClip, text: ClipText, height: number, localMs: number): TextLook {
  const fontSizePct =
    channelAt(clip, keyframe => keyframe.fontSizePct, localMs, 'textSize') ?? text.fontSizePct
  const effects = layerEffectsAt(clip, localMs)
  return {
    font: fontFamilyCss(text.fontFamily),
    fontPx: Math.max(2, (fontSizePct / 100) * height),
    bold: text.bold,
    italic: text.italic,
    align: text.align || 'center',
    background: text.background,
    gradient: fillAt(clip, localMs).gradient,
    ...(effects && { effects }),
    unitPx: height / 100,
  }
}

function isAnimated({ keyframes = [] }: EditorClip): boolean {
  const looks = keyframes.map(({ fontSizePct, color, gradient, effects }) =>
    JSON.stringify([fontSizePct, color, gradient, effects].map(value => value ?? null)),
  )
  return new Set(looks).size > 1
}

/** A text letter by letter; long ones come a few letters at a time. Before the first there is nothing to see. */
function typedPieces({ startMs, durationMs }: EditorClip, span: FxSpan, content: string) {
  const count = Math.min(MOST_TYPED, Array.from(content).length)
  const isOut = fxDirection(span) === 'out'
  const edges = times(count + 1, i => momentOf(span, i / count))
  edges[isOut ? 0 : count] = isOut ? 0 : durationMs
  return times(count, i => ({
    startMs: startMs + Math.max(0, edges[i] ?? 0),
    endMs: startMs + Math.min(durationMs, edges[i + 1] ?? durationMs),
    content: typedText(content, (isOut ? count - i : i + 1) / count),
  })).filter(piece => piece.endMs - piece.startMs > 0.5)
}

/** The clip time at which an effect has come that far. */
function momentOf(span: FxSpan, progress: number): number {
  let [from, to] = [span.startMs, span.startMs + span.durationMs]
  for (let i = 0; i < 24; i++) {
    const middle = (from + to) / 2
    if (fxEasedProgress(span, middle) < progress) from = middle
    else to = middle
  }
  return (from + to) / 2
}

/** A moving caption: its line throughout, and over it the word that is being spoken. */
function captionPieces(
  clip: EditorClip,
  text: ClipText,
  { style, highlight, words, lineWEm }: CaptionAnim,
  height: number,
): TextPatchSpec[] {
  const look = lookAt(clip, text, height, 0)
  const { startMs, durationMs } = clip
  const px = (em: number) => em * look.fontPx
  const endMs = startMs + durationMs
  // A caption that was cut has words beyond its edges, and one that was lengthened holds its last.
  const last = style === 'pop' ? words.at(-1) : words.findLast(({ emoji }) => !emoji)
  const timed = words.map(word => ({
    ...word,
    startMs: Math.max(0, word.startMs),
    endMs: word === last ? durationMs : Math.min(durationMs, word.endMs),
  }))
  const spoken = timed
    .filter(word => word.endMs > word.startMs)
    .map(word => ({
      emoji: word.emoji,
      span: { startMs: startMs + word.startMs, endMs: startMs + word.endMs },
      placed: { text: word.text, x: px(word.xEm), w: px(word.wEm), ...(word.emoji && { emoji: true }) },
    }))

  if (style === 'pop') {
    return spoken.map(({ span, placed, emoji }) => {
      const word = { ...placed, x: 0, color: highlight, shadow: !emoji }
      return { ...look, ...span, words: [word], lineW: placed.w }
    })
  }
  const lineW = px(lineWEm)
  const { color } = fillAt(clip, 0)
  const line = words
    .filter(word => !word.emoji)
    .map(word => ({ text: word.text, x: px(word.xEm), w: px(word.wEm), color, shadow: true }))
  const current = spoken.map(({ span, placed, emoji }): TextPatchSpec => {
    const paint = emoji || style === 'karaoke' ? { color: highlight } : { color: CHIP_INK, chip: highlight }
    return { ...look, ...span, words: [{ ...placed, ...paint, shadow: false }], lineW }
  })
  return [{ ...look, startMs, endMs, words: line, lineW }, ...current]
}

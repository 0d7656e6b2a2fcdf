import { fxEasedProgress, fxWindow } from '../../model/fx/levels'
import { fxDirection } from '../../model/fx/span'
import { fillAt } from '../../model/look/fill'
import { layerEffectsAt } from '../../model/look/layerEffects'
import { times } from '../../model/numbers'
import { captionLines, type CaptionLines } from '../../model/text/captionLines'
import { fontFamilyCss } from '../../model/text/fonts'
import { typedText, wrappedText } from '../../model/text/lineBreaks'
import type { ClipText, EditorClip, FxSpan, Gradient, LayerEffects } from '../../model/types'
import { clipSizeAt, type ClipSize } from '../clipSize'
import { drawnSizes, softEffectsPx, type DrawnSizeAt } from './drawnSize'
import { lookSlices } from './segmentByLook'

/** One picture of a text, with all that its drawing depends on. Lengths are pixels. */
export type TextPatchSpec = TextLook & {
  startMs: number
  endMs: number
} & (
    | { lines: { text: string; color: string }[]; words?: undefined }
    | { words: PlacedWord[]; lineW: number; lineCount: number; lines?: undefined }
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
  /** See `OverlayPatch`. */
  drawnSize?: ClipSize
}

export interface PlacedWord {
  text: string
  /** From the left edge of the longest line. */
  x: number
  line: number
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

/**
 * The pictures that a text clip needs: one if it stands still, else one for each of its looks. A renderer that can scale
 * them gets few different ones of a text that grows.
 */
export function textPatchSpecs(
  clip: EditorClip,
  width: number,
  height: number,
  areScaled = false,
): TextPatchSpec[] {
  const { text, startMs, durationMs } = clip
  if (!text) return []
  const span = { startMs, endMs: startMs + durationMs }
  if (text.captionAnim?.words.length)
    return captionPieces(clip, text, captionLines(clip, text.captionAnim, { width, height }), height)
  if (!text.content.trim()) return []

  const written = wrappedText(clip, { width, height })
  const drawnSizeAt = areScaled
    ? drawnSizes(clip, clipMs => clipSizeAt(clip, clipMs), MOST_SLICES)
    : undefined
  const pieceAt = (localMs: number, content = written) => {
    const { color } = fillAt(clip, localMs)
    return {
      ...lookAt(clip, text, height, localMs, drawnSizeAt),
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

/** Room that the soft shadow of plain text takes, as a part of the frame's height. */
const SOFT_SHADOW = 1 / 800

function lookAt(
  clip: EditorClip,
  text: ClipText,
  height: number,
  localMs: number,
  drawnSizeAt?: DrawnSizeAt,
): TextLook {
  const effects = layerEffectsAt(clip, localMs)
  const fixedPx = Math.max(softEffectsPx(effects, height / 100), SOFT_SHADOW * height)
  const drawnSize = drawnSizeAt?.(localMs, fixedPx, height)
  const fontSizePct = (drawnSize ?? clipSizeAt(clip, localMs)).h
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
    ...(drawnSize && { drawnSize }),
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
  let { startMs: from, endMs: to } = fxWindow(span)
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
  { style, highlight, words, lineWEm, lineCount }: CaptionLines,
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
      placed: {
        text: word.text,
        x: px(word.xEm),
        w: px(word.wEm),
        line: word.line,
        ...(word.emoji && { emoji: true }),
      },
    }))

  if (style === 'pop') {
    return spoken.map(({ span, placed, emoji }) => {
      const word = { ...placed, x: 0, color: highlight, shadow: !emoji }
      return { ...look, ...span, words: [word], lineW: placed.w, lineCount: 1 }
    })
  }
  const lineW = px(lineWEm)
  const { color } = fillAt(clip, 0)
  const sentence = words
    .filter(word => !word.emoji)
    .map(word => ({
      text: word.text,
      x: px(word.xEm),
      w: px(word.wEm),
      line: word.line,
      color,
      shadow: true,
    }))
  const current = spoken.map(({ span, placed, emoji }): TextPatchSpec => {
    const paint = emoji || style === 'karaoke' ? { color: highlight } : { color: CHIP_INK, chip: highlight }
    return { ...look, ...span, words: [{ ...placed, ...paint, shadow: false }], lineW, lineCount }
  })
  return [{ ...look, startMs, endMs, words: sentence, lineW, lineCount }, ...current]
}

import { EMOJI_FAMILY, fontFamilyCss } from './fonts'

const REFERENCE_PX = 100

let context: CanvasRenderingContext2D | null | undefined

/** One canvas measures all text of the page; null where there is none. */
export function textMeasureContext(): CanvasRenderingContext2D | null {
  if (context === undefined) {
    context = typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d')
  }
  return context
}

function guessedEm(character: string): number {
  if (/[iIl1j.,:;!'|]/.test(character)) return 0.32
  if (/[mwMW@]/.test(character)) return 0.85
  return /[\p{Lu}\d]/u.test(character) ? 0.66 : 0.52
}

/** Width of a text in units of its font size; a guess by its letters when the page can't measure. */
export function measureTextEm(
  text: string,
  fontKey: string | undefined,
  bold: boolean,
  emoji = false,
): number {
  const canvas = textMeasureContext()
  if (canvas) {
    const weight = bold && !emoji ? '700' : '400'
    canvas.font = `${weight} ${REFERENCE_PX}px ${emoji ? EMOJI_FAMILY : fontFamilyCss(fontKey)}`
    const { width } = canvas.measureText(text)
    if (Number.isFinite(width) && width > 0) return width / REFERENCE_PX
  }
  if (emoji) return 1.05
  return Array.from(text).reduce((sum, character) => sum + guessedEm(character), 0)
}

export function wordGapEm(fontKey: string | undefined, bold: boolean): number {
  const canMeasure = textMeasureContext() !== null
  return canMeasure ? measureTextEm(' ', fontKey, bold) || 0.28 : 0.28
}

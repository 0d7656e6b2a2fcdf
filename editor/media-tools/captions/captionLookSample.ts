/*
 * Builds the small sample text on a caption look's card: `captionLookSample` chooses the words by
 * style, and `captionLookSampleStyle` gives each its CSS, apart from the emoji, which has its own
 * font family. The first word is styled as the one being spoken.
 */
import type { CSSProperties } from 'vue'
import type { CaptionLook } from '../../model/text/captionLooks'
import { EMOJI_FAMILY, fontFamilyCss } from '../../model/text/fonts'

interface SampleWord {
  text: string
  style: CSSProperties
}

/** Text on a coloured chip, whatever the colour. */
const ON_HIGHLIGHT = '#101014'

const boxed = (background: string): CSSProperties => ({
  background,
  borderRadius: '3px',
  padding: '1px 5px',
})

/** How a look writes, on its card; `highlighted` for the word that is being spoken. */
export function captionLookSampleStyle(look: CaptionLook, highlighted = false): CSSProperties {
  const { style, highlight, background } = look
  // Later spreads win, so on a highlighted pill `ON_HIGHLIGHT` replaces the look's own colour. A
  // classic look ignores `highlighted` and has a box if it names a background.
  return {
    fontFamily: fontFamilyCss(look.fontKey),
    fontWeight: look.bold ? 700 : 400,
    color: look.color ?? '#FFFFFF',
    ...(style === 'classic' && background && boxed(background)),
    ...(highlighted && style === 'pill' && { ...boxed(highlight), color: ON_HIGHLIGHT }),
    ...(highlighted && (style === 'pop' || style === 'karaoke') && { color: highlight }),
  }
}

/** The words on a look's card. */
export function captionLookSample(look: CaptionLook): SampleWord[] {
  const { style, highlight, uppercase } = look
  const cased = (text: string) => (uppercase ? text.toUpperCase() : text)
  const first = { pop: 'Wow', pill: 'Word', karaoke: 'Aa', classic: 'Aa' }[style]
  const words = [{ text: cased(first), style: captionLookSampleStyle(look, true) }]
  // The second word is left without highlight, to show the spoken word beside one that is not.
  if (style === 'karaoke') words.push({ text: cased('up'), style: captionLookSampleStyle(look) })
  if (look.emojis) words.push({ text: '🔥', style: { fontFamily: EMOJI_FAMILY, color: highlight } })
  return words
}

/**
 * Holds the ready-made looks for captions and the styles they build on. A look joins one style
 * with a highlight colour and, where it wants them, a font, size, height and other settings; what
 * it leaves out stays undefined for its reader to settle. Looks are found by key through
 * captionLookByKey, which always gives one back.
 */
export type CaptionStyle = 'classic' | 'pop' | 'karaoke' | 'pill'

export const CAPTION_STYLES: readonly { key: CaptionStyle; label: string; hint: string }[] = [
  { key: 'classic', label: 'Classic', hint: 'Steady lines, no animation' },
  { key: 'pop', label: 'Big word', hint: 'One word at a time, front and centre' },
  { key: 'karaoke', label: 'Karaoke', hint: 'Each word lights up as it’s spoken' },
  { key: 'pill', label: 'Pill', hint: 'A colour chip rides the spoken word' },
]

/**
 * Only key, label, style and highlight are sure to be there. A "custom" key is not in
 * CAPTION_LOOKS, so looking it up gives the classic look and not the user's own settings.
 */
export interface CaptionLook {
  /** "custom" for one that the user has changed. */
  key: string
  label: string
  style: CaptionStyle
  highlight: string
  /**
   * A key of FONT_CATALOG; the looks below may only use those in LEGACY_FONT_KEYS, which a test
   * checks.
   */
  fontKey?: string
  fontSizePct?: number
  yPct?: number
  /** Without effect when the look names a font. */
  bold?: boolean
  uppercase?: boolean
  emojis?: boolean
  /** Classic style only: absent for the usual box, null for none. */
  background?: string | null
  color?: string
}

/**
 * The type demands at least one entry, so that the first can serve as the fallback without a check
 * for undefined. Classic must therefore stay at the top, while the others can be moved freely as
 * far as the lookup goes.
 */
export const CAPTION_LOOKS: readonly [CaptionLook, ...CaptionLook[]] = [
  { key: 'classic', label: 'Classic', style: 'classic', highlight: '#FFD400', background: 'rgba(0,0,0,0.6)' },
  {
    key: 'beast',
    label: 'Beast',
    style: 'pop',
    highlight: '#FFD400',
    fontSizePct: 8,
    yPct: 52,
    bold: true,
    uppercase: true,
    emojis: true,
  },
  {
    key: 'punch',
    label: 'Punch',
    style: 'pill',
    highlight: '#3EE577',
    fontSizePct: 5.6,
    bold: true,
    uppercase: true,
    emojis: true,
  },
  { key: 'karaoke', label: 'Karaoke', style: 'karaoke', highlight: '#FFD400', fontSizePct: 5, bold: true },
  { key: 'neon', label: 'Neon', style: 'karaoke', highlight: '#43B9FF', fontKey: 'mono', fontSizePct: 4.4 },
  {
    key: 'minimal',
    label: 'Minimal',
    style: 'classic',
    highlight: '#FFFFFF',
    fontSizePct: 3.6,
    background: null,
  },
  { key: 'podcast', label: 'Podcast', style: 'karaoke', highlight: '#FF8A3D', fontSizePct: 4.2, yPct: 88 },
  {
    key: 'editorial',
    label: 'Editorial',
    style: 'classic',
    highlight: '#FFFFFF',
    fontKey: 'playfair',
    fontSizePct: 4.4,
    background: null,
  },
  {
    key: 'impact',
    label: 'Impact',
    style: 'pop',
    highlight: '#FFFFFF',
    fontKey: 'bebas',
    fontSizePct: 9.5,
    yPct: 50,
    uppercase: true,
  },
  {
    key: 'bubble',
    label: 'Bubblegum',
    style: 'pill',
    highlight: '#FF5C93',
    fontKey: 'pacifico',
    fontSizePct: 5,
  },
  {
    key: 'wave',
    label: 'Wave',
    style: 'karaoke',
    highlight: '#B18CFF',
    fontKey: 'oswald',
    fontSizePct: 5.2,
    uppercase: true,
  },
  {
    key: 'thirds',
    label: 'Lower third',
    style: 'classic',
    highlight: '#FFD400',
    fontSizePct: 3.2,
    yPct: 93,
    background: 'rgba(0,0,0,0.72)',
  },
]

/** The classic look for any key that is none. */
export function captionLookByKey(key: string | null | undefined): CaptionLook {
  // Null and undefined equal no key, so they take the same way to the first entry as an unknown
  // key does.
  return CAPTION_LOOKS.find(look => look.key === key) ?? CAPTION_LOOKS[0]
}

/** Yellow, green, blue, pink, orange, violet. */
export const HIGHLIGHT_COLORS = ['#FFD400', '#3EE577', '#43B9FF', '#FF5C93', '#FF8A3D', '#B18CFF'] as const

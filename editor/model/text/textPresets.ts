import type { ClipText } from '../types'

export interface TextPreset {
  key: string
  label: string
  /** The whole text record of a new clip, with words to be replaced. */
  style: ClipText
}

const base = { color: '#FFFFFF', xPct: 50, align: 'center', italic: false, background: null } as const

export const TEXT_PRESETS: readonly [TextPreset, ...TextPreset[]] = [
  {
    key: 'title',
    label: 'Title',
    style: { ...base, content: 'Your title', fontSizePct: 9, yPct: 42, bold: true },
  },
  {
    key: 'subtitle',
    label: 'Subtitle',
    style: { ...base, content: 'Your subtitle', fontSizePct: 5.5, yPct: 58, bold: false },
  },
  {
    key: 'caption',
    label: 'Caption',
    style: {
      ...base,
      content: 'Caption text',
      fontSizePct: 4.5,
      yPct: 86,
      bold: false,
      background: 'rgba(0,0,0,0.55)',
    },
  },
]

/** The preset of a key, the title for any other. */
export function textPreset(key: string | undefined): TextPreset {
  return TEXT_PRESETS.find(preset => preset.key === key) ?? TEXT_PRESETS[0]
}

interface FontEntry {
  /** What projects store. */
  key: string
  label: string
  /** The family under which the page declares the face. */
  css: string
  /** Its file in the fonts folder. */
  file: string
  group: 'Sans' | 'Display' | 'Serif' | 'Script' | 'Mono'
}

/** In the order of the pickers, which start a new header with each group. */
export const FONT_CATALOG: readonly FontEntry[] = [
  { key: 'inter', label: 'Inter — Clean', css: 'EdInter', file: 'Inter-Regular.ttf', group: 'Sans' },
  {
    key: 'montserrat',
    label: 'Montserrat — Modern',
    css: 'EdMontserrat',
    file: 'Montserrat.ttf',
    group: 'Sans',
  },
  { key: 'poppins', label: 'Poppins — Geometric', css: 'EdPoppins', file: 'Poppins.ttf', group: 'Sans' },
  { key: 'raleway', label: 'Raleway — Elegant', css: 'EdRaleway', file: 'Raleway.ttf', group: 'Sans' },
  {
    key: 'spacegrotesk',
    label: 'Space Grotesk — Techy',
    css: 'EdSpaceGrotesk',
    file: 'SpaceGrotesk.ttf',
    group: 'Sans',
  },
  { key: 'oswald', label: 'Oswald — Condensed', css: 'EdOswald', file: 'Oswald.ttf', group: 'Display' },
  { key: 'bebas', label: 'Bebas — Display', css: 'EdBebas', file: 'BebasNeue.ttf', group: 'Display' },
  { key: 'anton', label: 'Anton — Impact', css: 'EdAnton', file: 'Anton.ttf', group: 'Display' },
  { key: 'bangers', label: 'Bangers — Comic', css: 'EdBangers', file: 'Bangers.ttf', group: 'Display' },
  {
    key: 'righteous',
    label: 'Righteous — Retro',
    css: 'EdRighteous',
    file: 'Righteous.ttf',
    group: 'Display',
  },
  {
    key: 'playfair',
    label: 'Playfair — Serif',
    css: 'EdPlayfair',
    file: 'PlayfairDisplay.ttf',
    group: 'Serif',
  },
  { key: 'lora', label: 'Lora — Book', css: 'EdLora', file: 'Lora.ttf', group: 'Serif' },
  { key: 'cinzel', label: 'Cinzel — Classic', css: 'EdCinzel', file: 'Cinzel.ttf', group: 'Serif' },
  {
    key: 'abril',
    label: 'Abril Fatface — Editorial',
    css: 'EdAbril',
    file: 'AbrilFatface.ttf',
    group: 'Serif',
  },
  { key: 'pacifico', label: 'Pacifico — Script', css: 'EdPacifico', file: 'Pacifico.ttf', group: 'Script' },
  {
    key: 'dancing',
    label: 'Dancing Script — Flowing',
    css: 'EdDancing',
    file: 'DancingScript.ttf',
    group: 'Script',
  },
  { key: 'caveat', label: 'Caveat — Handwritten', css: 'EdCaveat', file: 'Caveat.ttf', group: 'Script' },
  {
    key: 'marker',
    label: 'Permanent Marker — Marker',
    css: 'EdMarker',
    file: 'PermanentMarker.ttf',
    group: 'Script',
  },
  { key: 'lobster', label: 'Lobster — Bold script', css: 'EdLobster', file: 'Lobster.ttf', group: 'Script' },
  { key: 'mono', label: 'Roboto Mono — Code', css: 'EdMono', file: 'RobotoMono.ttf', group: 'Mono' },
  {
    key: 'courier',
    label: 'Courier Prime — Typewriter',
    css: 'EdCourier',
    file: 'CourierPrime.ttf',
    group: 'Mono',
  },
]

/** The only faces that renderers outside the page know; these keys never change. */
export const LEGACY_FONT_KEYS = ['inter', 'oswald', 'playfair', 'bebas', 'pacifico', 'mono'] as const

export const EMOJI_FAMILY = 'ZaVarur'

const DEFAULT_FAMILY = 'EdInter'

export function fontFamilyCss(key: string | null | undefined): string {
  return FONT_CATALOG.find(font => font.key === key)?.css ?? DEFAULT_FAMILY
}

/**
 * Waits until text in a face, and the emoji among it, can be measured and drawn. A face that can't be loaded
 * is no reason to stop: the text then comes out in another one.
 */
export async function ensureFontLoaded(
  key: string | null | undefined,
  page: Document = document,
): Promise<void> {
  const family = fontFamilyCss(key)
  const faces = [`100px ${family}`, `700 100px ${family}`, `100px ${EMOJI_FAMILY}`]
  await Promise.allSettled(faces.map(async face => page.fonts.load(face)))
}

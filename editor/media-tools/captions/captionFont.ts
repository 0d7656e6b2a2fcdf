import type { CaptionLook } from '../../model/text/captionLooks'
import { ensureFontLoaded } from '../../model/text/fonts'

/**
 * Waits until captions can be written in a look. Moving words are laid out by the widths of their letters, so that
 * they would overlap if the face came later.
 */
export async function captionFontReady({ style, fontKey }: CaptionLook): Promise<void> {
  if (style !== 'classic' || fontKey) await ensureFontLoaded(fontKey)
}

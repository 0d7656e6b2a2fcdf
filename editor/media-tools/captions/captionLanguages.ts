export interface CaptionLanguage {
  /** As the cloud's caption services name it. */
  code: string
  label: string
}

export const TRANSLATION_LANGUAGES: readonly CaptionLanguage[] = [
  { code: 'es', label: 'Spanish' },
  { code: 'fr', label: 'French' },
  { code: 'de', label: 'German' },
  { code: 'pt', label: 'Portuguese' },
  { code: 'it', label: 'Italian' },
  { code: 'nl', label: 'Dutch' },
  { code: 'ja', label: 'Japanese' },
  { code: 'ko', label: 'Korean' },
  { code: 'zh', label: 'Chinese (Simplified)' },
  { code: 'hi', label: 'Hindi' },
  { code: 'ar', label: 'Arabic' },
  { code: 'ru', label: 'Russian' },
]

export const CAPTION_LANGUAGES: readonly CaptionLanguage[] = [
  { code: 'en', label: 'English' },
  ...TRANSLATION_LANGUAGES,
]

/** Lines that were on the timeline before any language was chosen are the "original". */
export function captionLanguageLabel(code: string): string {
  if (code === 'original') return 'Original'
  return CAPTION_LANGUAGES.find(language => language.code === code)?.label ?? code.toUpperCase()
}

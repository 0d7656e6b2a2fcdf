import type { CaptionSegment } from '../../model/store/captionSegments'
import { withReason } from '../../services/cloudRefusal'
import { CAPTION_FORMATS, writeCaptions } from './captionFiles'
import { type CaptionLanguage, captionLanguageLabel, TRANSLATION_LANGUAGES } from './captionLanguages'

/** Texts per language code, in the order of the lines; null when it could not be done. */
export type TranslateCaptions = (
  segments: CaptionSegment[],
  languages: CaptionLanguage[],
) => Promise<Record<string, string[]> | null>

export interface ExportFile {
  name: string
  content: string
}

interface ExportedCaptions {
  files: ExportFile[]
  /** What the translations lack; empty when they are whole. */
  shortfall: string
}

const FAILED = 'Translation failed — try again.'

/** Throws when a language that was asked for can't be had, so that no file is missing unnoticed. */
export async function exportedCaptions(
  segments: readonly CaptionSegment[],
  formats: readonly string[],
  codes: readonly string[],
  translate?: TranslateCaptions,
): Promise<ExportedCaptions> {
  let shortfall = ''
  const byLanguage = new Map([['original', segments]])
  const languages = TRANSLATION_LANGUAGES.filter(({ code }) => codes.includes(code))
  if (languages.length > 0 && translate) {
    const translations = await translate([...segments], languages).catch((failure: unknown) => {
      throw new Error(withReason(FAILED, failure), { cause: failure })
    })
    if (!translations) throw new Error(FAILED)
    const lacking = languages.filter(({ code }) => !translations[code]?.length)
    if (lacking.length > 0) {
      const names = lacking.map(({ label }) => label).join(', ')
      throw new Error(`No translation came back for ${names}. Try again, or leave it out.`)
    }
    shortfall = shortfallOf(translations, segments.length)
    for (const { code } of languages) byLanguage.set(code, translated(segments, translations[code]))
  }
  const files = [...byLanguage].flatMap(([language, lines]) =>
    formats.map(format => ({
      name: `captions.${language}.${CAPTION_FORMATS.find(({ key }) => key === format)?.ext ?? format}`,
      content: writeCaptions(format, lines),
    })),
  )
  return { files, shortfall }
}

/** Names the translations that came back too short; empty when none did. */
export function shortfallOf(translations: Readonly<Record<string, string[]>>, lines: number): string {
  return Object.entries(translations)
    .filter(([, { length }]) => length > 0 && length < lines)
    .map(
      ([code, { length }]) => `Only ${length} of ${lines} lines came back in ${captionLanguageLabel(code)}.`,
    )
    .join(' ')
}

/** The same lines in other words; a line without a translation keeps its own. */
export function translated<Line extends { text: string }>(
  lines: readonly Line[],
  texts: readonly string[] = [],
): Line[] {
  return lines.map((line, index) => ({ ...line, text: texts[index] ?? line.text }))
}

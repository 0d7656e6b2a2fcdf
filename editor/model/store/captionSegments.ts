import type { CaptionLook } from '../text/captionLooks'

/** One caption line. Times are on the timeline. */
export interface CaptionSegment {
  startMs: number
  endMs: number
  text: string
  /** For looks that move word by word. */
  words?: { text: string; startMs: number; endMs: number }[]
}

/** The language key of lines that were taken from the timeline. */
export const ORIGINAL = 'original'

export type CaptionsByLanguage = Record<string, CaptionSegment[]>

/** The caption lines of every language, and the language on the timeline. Replaced as a whole, never edited. */
export interface CaptionSets {
  readonly active: string
  readonly byLang: Readonly<CaptionsByLanguage>
  /** In which they were last shown. */
  readonly look?: CaptionLook
}

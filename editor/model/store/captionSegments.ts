/** One caption line. Times are on the timeline. */
export interface CaptionSegment {
  startMs: number
  endMs: number
  text: string
  /** For looks that move word by word. */
  words?: { text: string; startMs: number; endMs: number }[]
}

export type CaptionsByLanguage = Record<string, CaptionSegment[]>

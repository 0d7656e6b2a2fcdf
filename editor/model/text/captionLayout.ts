/*
 * Turns timed words into a caption whose times count from the clip's start and whose places are
 * measured in em. Blank words go first, then each word gets its start, place and width, and last
 * an emoji may be added. The result is one line; captionLines breaks it later.
 */
import { clamp } from '../numbers'
import type { CaptionAnim, CaptionWord } from '../types'
import { measureTextEm, wordGapEm } from './measure'

export interface CaptionLayoutRequest {
  /** Times on the timeline. */
  words: readonly { text: string; startMs: number; endMs: number }[]
  clipStartMs: number
  clipDurationMs: number
  style: CaptionAnim['style']
  highlight: string
  fontKey?: string
  bold: boolean
  /** The index counts the words that are not blank. */
  emoji: { char: string; triggerIndex: number } | null
}

/** Places the words of a moving caption on one line and in time, without gaps; null without any words. */
export function layoutCaptionWords(request: CaptionLayoutRequest): CaptionAnim | null {
  const { clipStartMs, clipDurationMs, style, highlight, fontKey, bold, emoji } = request
  const spoken = request.words.filter(word => word.text.trim())
  if (spoken.length === 0) return null

  const gap = wordGapEm(fontKey, bold)
  // The first word starts with the clip even if it is said later, so that the caption is never
  // empty at first.
  const starts = spoken.map(({ startMs }, i) =>
    i === 0 ? 0 : clamp(Math.round(startMs - clipStartMs), 0, clipDurationMs),
  )
  let lineWEm = -gap
  const words = spoken.map(({ text }, i): CaptionWord => {
    const xEm = lineWEm + gap
    const wEm = measureTextEm(text, fontKey, bold)
    lineWEm = xEm + wEm
    // A word lasts until the next one starts; its own endMs is not used.
    return { text, startMs: starts[i] ?? 0, endMs: starts[i + 1] ?? clipDurationMs, xEm, wEm }
  })

  // An index beyond the words adds no emoji.
  const trigger = emoji ? words[emoji.triggerIndex] : undefined
  if (emoji && trigger) {
    const mark = { text: emoji.char, wEm: measureTextEm(emoji.char, fontKey, bold, true), emoji: true }
    if (style === 'pop') {
      const middle = Math.round((trigger.startMs + trigger.endMs) / 2)
      words.splice(emoji.triggerIndex + 1, 0, { ...mark, startMs: middle, endMs: trigger.endMs, xEm: 0 })
      // Shortened only now, because the emoji has taken over the old end: 0–400 becomes 0–200 and
      // 200–400.
      trigger.endMs = middle
    } else {
      const xEm = lineWEm + gap
      words.push({ ...mark, startMs: trigger.startMs, endMs: clipDurationMs, xEm })
      lineWEm = xEm + mark.wEm
    }
  }
  return { style, highlight, words, lineWEm }
}

/*
 * Fits the timing of a recognised caption to edited text. The words heard, without emoji, are
 * matched with the new ones from both ends; the stretch between gets evenly spread starts, and the
 * result goes to the caption layout. An emoji is picked anew only if the heard words had one.
 */
import type { CaptionAnim, CaptionWord, ClipText } from '../types'
import { pickCaptionEmoji } from './captionEmoji'
import { layoutCaptionWords } from './captionLayout'

interface Spoken {
  text: string
  startMs: number
  endMs: number
}

const isSame = (one: string | undefined, other: string | undefined) =>
  one?.toLowerCase() === other?.toLowerCase()

/** Words that stay keep their times; new ones share the time of those they replace, or of the word before them. */
function timedWords(words: string[], heard: readonly Spoken[], durationMs: number): Spoken[] {
  const shorter = Math.min(words.length, heard.length)
  let before = 0
  while (before < shorter && isSame(words[before], heard[before]?.text)) before++
  let after = 0
  // Stops short of the words already matched from the front, so that no word is counted twice.
  while (after < shorter - before && isSame(words.at(-1 - after), heard.at(-1 - after)?.text)) after++
  // A pure insertion replaces nothing, so a neighbour shares its time: with "a b" heard at 0 and
  // 400 ms, "a x b" starts at 0, 200 and 400.
  if (before + after === heard.length && before + after < words.length) {
    if (before > 0) before--
    else after = Math.max(0, after - 1)
  }

  const lastNew = words.length - after
  const fromMs = heard[before]?.startMs ?? 0
  const toMs = after > 0 ? (heard.at(-after)?.startMs ?? durationMs) : durationMs
  // With no new words this divides by zero, but then no index reaches the branch that uses it.
  const stepMs = (toMs - fromMs) / (lastNew - before)
  const startOf = (i: number) => {
    if (i < before) return heard[i]?.startMs ?? 0
    if (i < lastNew) return fromMs + (i - before) * stepMs
    return heard[heard.length - words.length + i]?.startMs ?? 0
  }
  return words.map((text, i) => ({ text, startMs: startOf(i), endMs: durationMs }))
}

/** A moving caption laid out again for the text as it now is; `heard` are its words as they were recognised. */
export function rewordCaption(
  animation: CaptionAnim,
  heard: readonly CaptionWord[],
  { content, fontFamily, bold }: ClipText,
  durationMs: number,
): CaptionAnim {
  const { style, highlight } = animation
  const spoken = heard.filter(({ emoji }) => !emoji)
  const words = timedWords(content.split(/\s+/).filter(Boolean), spoken, durationMs)
  const picked = spoken.length < heard.length ? pickCaptionEmoji(words) : null
  const layout = layoutCaptionWords({
    words,
    clipStartMs: 0,
    clipDurationMs: durationMs,
    style,
    highlight,
    fontKey: fontFamily,
    bold,
    emoji: picked && { char: picked.emoji, triggerIndex: picked.index },
  })
  return layout ?? { style, highlight, words: [], lineWEm: 0 }
}

import { MIN_CLIP_MS } from '../limits'
import { clipEndMs } from '../media'
import type { EditorClip } from '../types'
import type { CaptionsByLanguage, CaptionSegment } from './captionSegments'
import { wordsShifted } from './cuts'
import type { StoreState } from './state'

/**
 * Only one language is on the timeline, and the times of its captions hold for the lines of all: what is moved,
 * trimmed or cut there concerns the words that are spoken, whatever the language.
 */

interface Times {
  startMs: number
  endMs: number
}

const keyOf = ({ startMs }: Times) => Math.round(startMs)

/** How a line that was written at certain times follows its caption to where that is now. */
function follower(clips: readonly EditorClip[]): <Line extends Times>(line: Line) => Line {
  const shifts = new Map<number, Times>()
  for (const clip of clips) {
    const line = clip.captionLine
    if (!line) continue
    const shift = { startMs: clip.startMs - line.startMs, endMs: clipEndMs(clip) - line.endMs }
    const other = shifts.get(keyOf(line)) ?? shift // of a caption that was cut in two
    shifts.set(keyOf(line), {
      startMs: Math.min(shift.startMs, other.startMs),
      endMs: Math.max(shift.endMs, other.endMs),
    })
  }
  return line => {
    const shift = shifts.get(keyOf(line))
    return shift ? { ...line, startMs: line.startMs + shift.startMs, endMs: line.endMs + shift.endMs } : line
  }
}

/** A trimmed line leaves its words where they were spoken; a moved one takes them along. */
function withWords(line: CaptionSegment, before: CaptionSegment): CaptionSegment {
  const startMs = line.startMs - before.startMs
  const endMs = line.endMs - before.endMs
  const movedMs = startMs * endMs <= 0 ? 0 : Math.abs(startMs) < Math.abs(endMs) ? startMs : endMs
  return line.words && movedMs !== 0 ? { ...line, words: wordsShifted(line.words, movedMs) } : line
}

export function linesFollowing(
  clips: readonly EditorClip[],
  byLang: Readonly<CaptionsByLanguage>,
): CaptionsByLanguage {
  const follow = follower(clips)
  return mapLines(byLang, line => withWords(follow(line), line))
}

const mapLines = (
  byLang: Readonly<CaptionsByLanguage>,
  change: (line: CaptionSegment) => CaptionSegment | [],
): CaptionsByLanguage =>
  Object.fromEntries(Object.entries(byLang).map(([language, lines]) => [language, lines.flatMap(change)]))

/** The lines are where their captions are, and will follow them from there. */
export function settleCaptions(state: StoreState): void {
  const { captions, composition } = state
  captions.value = { ...captions.value, byLang: linesFollowing(composition.clips, captions.value.byLang) }
  const follow = follower(composition.clips)
  for (const clip of composition.clips) if (clip.captionLine) clip.captionLine = follow(clip.captionLine)
}

/** For ranges that are about to be taken out of the timeline, in order and apart from each other. */
export function removeFromCaptions(state: StoreState, ranges: readonly Times[]): void {
  if (Object.keys(state.captions.value.byLang).length === 0) return
  settleCaptions(state)
  const after = (atMs: number) =>
    ranges.reduce((leftMs, { startMs, endMs }) => leftMs - Math.max(0, Math.min(atMs, endMs) - startMs), atMs)
  const moved = <Line extends Times>(line: Line): Line => ({
    ...line,
    startMs: after(line.startMs),
    endMs: after(line.endMs),
  })
  const sets = state.captions.value
  state.captions.value = {
    ...sets,
    byLang: mapLines(sets.byLang, line => {
      const left = moved(line)
      const leftMs = left.endMs - left.startMs
      if (leftMs < MIN_CLIP_MS && leftMs < line.endMs - line.startMs) return []
      return { ...left, ...(line.words && { words: line.words.map(moved) }) }
    }),
  }
  for (const clip of state.composition.clips) if (clip.captionLine) clip.captionLine = moved(clip.captionLine)
}

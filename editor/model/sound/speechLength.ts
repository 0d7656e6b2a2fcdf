/*
 * Estimates speaking time from word counts at a fixed pace.
 */
import type { VoiceCastMember, VoiceScriptLine } from '../types'

const WORDS_PER_MINUTE = 150

/** How long a script takes to say, with its pauses. */
export function speechDurationMs(
  lines: readonly Pick<VoiceScriptLine, 'text' | 'characterId' | 'pauseAfterMs'>[],
  cast: readonly Pick<VoiceCastMember, 'id' | 'speed'>[],
): number {
  return lines.reduce((sum, { text, characterId, pauseAfterMs = 0 }) => {
    // `match` gives null for a blank line, which then counts only its pause.
    const words = text.match(/\S+/g)?.length ?? 0
    // `||` also replaces a speed of 0, which would divide by zero.
    const speed = cast.find(member => member.id === characterId)?.speed || 1
    return sum + Math.round(((words / WORDS_PER_MINUTE) * 60_000) / speed) + pauseAfterMs
  }, 0)
}

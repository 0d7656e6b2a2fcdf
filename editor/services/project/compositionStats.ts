import { countText } from '../../model/countText'
import type { EditorComposition } from '../../model/types'

export interface CompositionStats {
  clips: number
  tracks: number
  durationMs: number
}

export function compositionStats(
  composition: Partial<EditorComposition> | null | undefined,
): CompositionStats {
  const clips = listOf(composition?.clips)
  const endsMs = clips.map(clip => (clip.startMs || 0) + (clip.durationMs || 0))
  return {
    clips: clips.length,
    tracks: listOf(composition?.tracks).length,
    durationMs: endsMs.reduce((latest, end) => Math.max(latest, end), 0),
  }
}

/** What sets my version apart from theirs, such as "2 clips more, 14s longer"; empty when nothing counted differs. */
export function describeCompositionChange(mine: CompositionStats, theirs: CompositionStats): string {
  const phrases: string[] = []
  const clips = mine.clips - theirs.clips
  if (clips !== 0) phrases.push(`${countText(Math.abs(clips), 'clip')} ${clips > 0 ? 'more' : 'fewer'}`)
  const lengthMs = mine.durationMs - theirs.durationMs
  const seconds = Math.round(Math.abs(lengthMs) / 1000)
  if (seconds > 0) phrases.push(`${seconds}s ${lengthMs > 0 ? 'longer' : 'shorter'}`)
  if (mine.tracks !== theirs.tracks)
    phrases.push(mine.tracks > theirs.tracks ? 'more layers' : 'fewer layers')
  return phrases.join(', ')
}

/** Stored documents come from many versions: a field may be anything. */
function listOf<T>(value: T[] | undefined): T[] {
  return Array.isArray(value) ? value : []
}

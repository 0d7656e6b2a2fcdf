import type { EditorClip, EditorTrack } from '../../model/types'
import type { RowLayout } from './rowLayout'

/** Joins the picture and the sound of one recording, from the upper row down to the lower one. */
export interface LinkLine {
  groupId: string
  ms: number
  top: number
  height: number
}

export function linkLines(
  clips: readonly EditorClip[],
  tracks: readonly EditorTrack[],
  rows: RowLayout,
): LinkLine[] {
  const kinds = new Map(tracks.map(({ id, kind }) => [id, kind]))
  const groups = new Map<string, { video?: EditorClip; audio?: EditorClip }>()
  for (const clip of clips) {
    const { linkGroupId, trackId } = clip
    const kind = kinds.get(trackId)
    if (!linkGroupId || (kind !== 'video' && kind !== 'audio')) continue
    const group = groups.get(linkGroupId) ?? {}
    group[kind] ??= clip
    groups.set(linkGroupId, group)
  }

  return [...groups].flatMap(([groupId, { video, audio }]) => {
    const ends = [video, audio].flatMap(clip => rows.places.get(clip?.trackId ?? '') ?? [])
    const [upper, lower] = ends.sort((a, b) => a.top - b.top)
    if (!video || !audio || !upper || !lower) return []
    const top = upper.top + upper.height
    const ms = Math.min(video.startMs, audio.startMs)
    return [{ groupId, ms, top, height: Math.max(2, lower.top - top) }]
  })
}

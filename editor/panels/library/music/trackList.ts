import type { MusicTrack } from '../../../services/contentApi'

export const MUSIC_PAGE_SIZE = 40
const CHIPS = 10

/** The tracks of a plain list that carry the mood and contain the words. */
export function filterTracks(tracks: readonly MusicTrack[], search: string, mood: string): MusicTrack[] {
  const wanted = search.trim().toLowerCase()
  return tracks.filter(({ name, artist = '', moods = [] }) => {
    const words = [name, artist, ...moods]
    return (
      (!mood || moods.includes(mood)) && (!wanted || words.some(word => word?.toLowerCase().includes(wanted)))
    )
  })
}

/** The most frequent moods, the most frequent first. */
export function topMusicMoods(tracks: readonly MusicTrack[]): string[] {
  const counts = new Map<string, number>()
  for (const mood of tracks.flatMap(track => track.moods ?? [])) counts.set(mood, (counts.get(mood) ?? 0) + 1)
  return [...counts]
    .sort(([, a], [, b]) => b - a)
    .slice(0, CHIPS)
    .map(([mood]) => mood)
}

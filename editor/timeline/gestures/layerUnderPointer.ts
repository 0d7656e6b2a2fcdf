import type { EditorTrack, TrackKind } from '../../model/types'
import type { RowLayout } from '../geometry/rowLayout'

/** Drop beyond the first or last layer of a kind to make a new one there. */
export interface NewLayerIntent {
  place: 'above' | 'below'
  kind: TrackKind
  /** Where among the layers the new one goes. */
  index: number
}

export interface DropPlace {
  newLayer: NewLayerIntent | null
  /** Another layer of the clip's kind. */
  trackId: string | null
}

const BEYOND = 3

/** What the pointer, at a height on the timeline's surface, picks as the place for a clip of one layer. */
export function dropPlaceAt(
  y: number,
  ownTrackId: string,
  tracks: readonly EditorTrack[],
  rows: RowLayout,
  canAddLayer: boolean,
): DropPlace {
  const kind = tracks.find(({ id }) => id === ownTrackId)?.kind
  const candidates = tracks.flatMap((track, index) => {
    const place = track.kind === kind ? rows.places.get(track.id) : undefined
    return place ? [{ id: track.id, index, top: place.top, bottom: place.top + place.height }] : []
  })
  const first = candidates[0]
  const last = candidates.at(-1)
  if (!kind || !first || !last) return { newLayer: null, trackId: null }
  if (canAddLayer && y < first.top - BEYOND) {
    return { newLayer: { place: 'above', kind, index: first.index }, trackId: null }
  }
  if (canAddLayer && y > last.bottom + BEYOND) {
    return { newLayer: { place: 'below', kind, index: last.index + 1 }, trackId: null }
  }
  const under = candidates.find(({ top, bottom }) => y >= top && y <= bottom)
  return { newLayer: null, trackId: under && under.id !== ownTrackId ? under.id : null }
}

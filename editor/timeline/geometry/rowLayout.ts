import { TRACK_HEIGHTS } from '../../model/limits'
import type { EditorTrack } from '../../model/types'
import { RULER_HEIGHT } from './scale'

/** Rows at least this high show pictures and waveforms on their clips. */
const TALL_ROW = 62
/** Free above and below a clip in its row. */
export const CLIP_INSET = 9
const SEPARATOR = 1

export function rowHeightOf(track: Pick<EditorTrack, 'kind' | 'height'>): number {
  return track.height ?? TRACK_HEIGHTS[track.kind]
}

export const isTallRow = (height: number) => height >= TALL_ROW

export interface RowPlace {
  top: number
  height: number
}

export interface RowLayout {
  /** By layer id. */
  places: ReadonlyMap<string, RowPlace>
  /** Just below the last row. */
  bottom: number
}

/** A row that is shown for a layer that does not exist yet. */
export interface GhostRow {
  index: number
  height: number
}

export function layOutRows(tracks: readonly EditorTrack[], ghost: GhostRow | null = null): RowLayout {
  const places = new Map<string, RowPlace>()
  let top = RULER_HEIGHT
  for (const [index, track] of tracks.entries()) {
    if (ghost?.index === index) top += ghost.height + SEPARATOR
    const height = rowHeightOf(track)
    places.set(track.id, { top, height })
    top += height + SEPARATOR
  }
  if (ghost && ghost.index >= tracks.length) top += ghost.height + SEPARATOR
  return { places, bottom: top }
}

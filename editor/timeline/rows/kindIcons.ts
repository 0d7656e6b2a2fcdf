/*
 * Names the Material Design icon for each kind of layer.
 */
import type { TrackKind } from '../../model/types'

export const KIND_ICONS: Record<TrackKind, string> = {
  text: 'mdi-format-text',
  audio: 'mdi-music-note',
  video: 'mdi-filmstrip',
}

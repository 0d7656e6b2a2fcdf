import { toRaw } from 'vue'
import { covers } from '../../model/media'
import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'

/**
 * Composing a frame reads many clips and is no reactive effect, so it takes the plain records: reading those
 * through the store's tracking would cost more than all the rest.
 */

const plainLists = new WeakMap<readonly EditorClip[], EditorClip[]>()

/** The clips of a layer in start order. */
export function clipsOfTrack(comp: CompositionStore, trackId: string): readonly EditorClip[] {
  const clips = comp.clipsOf(trackId) // another list whenever clips come, go or move
  const plain = plainLists.get(clips) ?? clips.map(toRaw)
  plainLists.set(clips, plain)
  return plain
}

interface ClipWithText extends EditorClip {
  text: NonNullable<EditorClip['text']>
}

/** The titles and captions on screen, in the order in which they are drawn. */
export function visibleTexts(comp: CompositionStore, timeMs: number): ClipWithText[] {
  const { clips, tracks } = toRaw(comp.composition)
  const isText = (clip: EditorClip): clip is ClipWithText =>
    clip.sourceType === 'text' && clip.text !== undefined && covers(clip, timeMs)
  const found = clips.filter(isText)
  if (found.length === 0) return found
  const hidden = new Set(tracks.filter(track => track.disabled).map(track => track.id))
  return found.filter(clip => !hidden.has(clip.trackId))
}

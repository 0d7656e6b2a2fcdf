import { makeId } from '../../model/media'
import type { EditorComposition, EditorTrack } from '../../model/types'

/**
 * By its main layer a project that has no file yet is known again in the cloud, whatever another device has made of it
 * since: no other project has that layer, except for copies that were made of it later.
 */
export function mainLayerOf({ tracks }: Partial<EditorComposition>): string | undefined {
  const layers: Partial<EditorTrack | null>[] = Array.isArray(tracks) ? tracks : [] // a file may hold anything
  return layers.find(layer => layer?.isMain)?.id
}

/** For a project that begins as a copy of another one. */
export function withOwnMainLayer(composition: EditorComposition): EditorComposition {
  const id = mainLayerOf(composition)
  if (!id) return composition
  const own = makeId('trk')
  return JSON.parse(JSON.stringify(composition), (key, value: unknown) =>
    (key === 'id' || key === 'trackId') && value === id ? own : value,
  ) as EditorComposition
}

import type { CompositionStore } from './store'
import type { EditorTrack } from './types'

/** The layer for a new block: the main one while it is empty, else one of its own above all others. */
export function trackForBlock(comp: CompositionStore): EditorTrack | null {
  const main = comp.mainTrack
  if (!main) return null
  return comp.clipsOf(main.id).length > 0 ? (comp.addTrack('video') ?? main) : main
}

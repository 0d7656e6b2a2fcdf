import { effectScope, watch, type WatchHandle } from 'vue'
import type { EditorClip, EditorComposition } from './types'

/**
 * Calls back, before the next paint, after a change of the project at any depth, and tells what changed: a clip,
 * the list of clips or the frame around them. One deep watcher over all of it
 * would read every clip again after each edit, which is felt in a drag; here only what changed is read.
 */
export function watchComposition(
  composition: EditorComposition,
  onChange: (changed: EditorClip | 'clips' | 'frame') => void,
): () => void {
  const scope = effectScope(true)
  const clipWatchers = new Map<EditorClip, WatchHandle>()

  function followClips(clips: readonly EditorClip[]): void {
    const present = new Set(clips)
    for (const [clip, stop] of clipWatchers) {
      if (present.has(clip)) continue
      stop()
      clipWatchers.delete(clip)
    }
    for (const clip of present) {
      if (clipWatchers.has(clip)) continue
      const handle = scope.run(() => watch(clip, () => onChange(clip), { deep: true }))
      if (handle) clipWatchers.set(clip, handle)
    }
  }

  followClips(composition.clips)
  scope.run(() => {
    watch(
      () => [...composition.clips],
      clips => {
        followClips(clips)
        onChange('clips')
      },
    )
    watch(
      () => ({ ...composition, clips: null }),
      () => onChange('frame'),
      { deep: true },
    )
  })
  return () => scope.stop()
}

import { createCompositionStore, type CompositionStore } from '../../model/store'
import type { EditorTrack, MediaItem } from '../../model/types'
import { draggedLibraryItem } from '../../panels/library/libraryItems'
import type { DropLanding } from '../../timeline/overlays/dropLanding'
import { mediaOf } from '../mediaShelf'
import { placeInRow } from './placing'

/** While a drag goes on, the project is copied no more often than this. */
const COPY_AGE_MS = 2000

/** Tells where a drag from the library or the desktop would land: it is dropped on a copy of the project. */
export function useDropLanding(comp: CompositionStore) {
  let copy: { comp: CompositionStore; madeAtMs: number } | undefined

  function freshCopy(): CompositionStore {
    if (copy && performance.now() - copy.madeAtMs < COPY_AGE_MS) return copy.comp
    const scratch = createCompositionStore()
    scratch.loadComposition(comp.snapshotForSave().composition)
    copy = { comp: scratch, madeAtMs: performance.now() }
    return scratch
  }

  return function landingOf(
    target: { track: EditorTrack; atMs: number },
    transfer: DataTransfer | null,
  ): DropLanding[] {
    const media = draggedMedia(transfer, target.track)
    if (media.length === 0) return []
    const scratch = freshCopy()
    scratch.beginGesture()
    try {
      return placeInRow(scratch, media, target).map(({ trackId, startMs, durationMs }) => {
        const isNew = comp.trackKindOf(trackId) === null
        const index = scratch.composition.tracks.findIndex(({ id }) => id === trackId)
        const below = isNew ? scratch.composition.tracks[index + 1]?.id : undefined
        return { trackId: isNew ? null : trackId, belowId: below ?? null, startMs, durationMs }
      })
    } finally {
      scratch.cancelGesture()
    }
  }
}

/** Files from the desktop tell only their type before they are dropped. */
function draggedMedia(transfer: DataTransfer | null, track: EditorTrack): MediaItem[] {
  const item = draggedLibraryItem()
  if (item?.kind === 'file') return [mediaOf(item.media)]
  if (item?.kind === 'music' && track.kind === 'audio') {
    const durationMs = (item.track.durationSeconds ?? 0) * 1000
    return [{ orgFileId: 'dragged', srcUrl: '', mimeType: 'audio/mpeg', durationMs }]
  }
  if (item) return []
  return [...(transfer?.items ?? [])]
    .filter(({ kind }) => kind === 'file')
    .map(({ type }) => ({ orgFileId: 'dragged', srcUrl: '', mimeType: type || 'video/mp4' }))
}

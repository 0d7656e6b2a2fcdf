/*
 * Resizes and reorders layers from the column of their names. Both drags run through the shared
 * `drag` helper on the vertical axis and change the store while the pointer moves, not on release.
 * Reordering asks `layerPlaceAt` at each move, against the tracks and rows as the previous step
 * left them.
 */
import { shallowRef, toRaw, type ComputedRef } from 'vue'
import type { CompositionStore } from '../../model/store'
import type { EditorTrack } from '../../model/types'
import { rowHeightOf, type RowLayout } from '../geometry/rowLayout'
import type { TimelineView } from '../useTimelineView'
import type { liveDrag } from './pointer'

interface Dependencies {
  comp: CompositionStore
  view: TimelineView
  rows: ComputedRef<RowLayout>
  drag: ReturnType<typeof liveDrag>
}

/** Where a layer goes when it is held at a height on the surface, or null when it stays. */
export function layerPlaceAt(
  y: number,
  trackId: string,
  tracks: readonly EditorTrack[],
  rows: RowLayout,
): { trackId: string; place: 'before' | 'after' } | null {
  const own = tracks.findIndex(({ id }) => id === trackId)
  // A neighbour counts as passed beyond its middle: for a row above with top 100 and height 40, y
  // = 119 places the layer before it, while 120 does not. Layers of another kind or without a row
  // are skipped, and the first match in track order wins.
  for (const [index, track] of tracks.entries()) {
    const row = rows.places.get(track.id)
    if (!row || index === own || track.kind !== tracks[own]?.kind) continue
    const middle = row.top + row.height / 2
    if (index < own && y < middle) return { trackId: track.id, place: 'before' }
    if (index > own && y > middle) return { trackId: track.id, place: 'after' }
  }
  return null
}

/** Drags in the column of layer names: a layer's height and its place among the others. */
export function useLayerDrags({ comp, view, rows, drag }: Dependencies) {
  const reorderingId = shallowRef<string | null>(null)

  return {
    reorderingId,

    dragTrackHeight(press: PointerEvent, track: EditorTrack): void {
      // Read once at the press, since `dy` is added to the original height and not to the one just
      // set.
      const height = rowHeightOf(track)
      drag(press, { axis: 'y', threshold: 1, move: ({ dy }) => comp.setTrackHeight(track.id, height + dy) })
    },

    dragTrackOrder(press: PointerEvent, { id }: EditorTrack): void {
      reorderingId.value = id
      drag(press, {
        axis: 'y',
        threshold: 1,
        move(_, { clientY }) {
          const top = view.surface.value?.getBoundingClientRect().top ?? 0
          const target = layerPlaceAt(clientY - top, id, toRaw(comp.composition).tracks, rows.value)
          if (target) comp.reorderTrackRelative(id, target.trackId, target.place)
        },
        finish: () => (reorderingId.value = null),
      })
    },
  }
}

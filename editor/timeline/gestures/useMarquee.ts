/*
 * Draws a selection rectangle over the lanes and keeps the selection in step with it. The
 * rectangle stays in window coordinates, and `clipsTouching` converts it for comparison with rows
 * and clips at each move. `marquee` also tells a drag from a click: it is null until the pointer
 * has travelled far enough, and `release` reads it before `finish` clears it.
 */
import { shallowRef, type ComputedRef } from 'vue'
import { clamp } from '../../model/numbers'
import type { CompositionStore } from '../../model/store'
import type { FollowPointer } from '../../services/usePointer'
import { CLIP_INSET, type RowLayout } from '../geometry/rowLayout'
import { HEAD_WIDTH, MIN_TILE_WIDTH } from '../geometry/scale'
import type { TimelineView } from '../useTimelineView'

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

const START_TRAVEL = 5

interface Dependencies {
  comp: CompositionStore
  view: TimelineView
  rows: ComputedRef<RowLayout>
  follow: FollowPointer
}

/** Selects the clips that a rectangle drawn over the lanes touches. */
export function useMarquee({ comp, view, rows, follow }: Dependencies) {
  /** In window coordinates, while it is being drawn. */
  const marquee = shallowRef<Box | null>(null)

  function clipsTouching(box: Box): string[] {
    const surface = view.surface.value?.getBoundingClientRect()
    if (!surface) return []
    const left = box.left - surface.left - HEAD_WIDTH
    const right = box.right - surface.left - HEAD_WIDTH
    return [...rows.value.places].flatMap(([trackId, { top, height }]) => {
      const rowTop = surface.top + top
      // Rows are compared without their inset, as tiles are drawn smaller than the row. A box that
      // merely meets the border touches nothing.
      if (rowTop + height - CLIP_INSET <= box.top || rowTop + CLIP_INSET >= box.bottom) return []
      return comp
        .clipsOf(trackId)
        .filter(({ startMs, durationMs }) => {
          const x = view.laneXOf(startMs)
          // Subtracting the position of zero leaves a pure width. Very short clips count with the
          // minimum tile width, so they can be caught wherever their tile is seen.
          const width = Math.max(MIN_TILE_WIDTH, view.laneXOf(durationMs) - view.laneXOf(0))
          return x < right && x + width > left
        })
        .map(({ id }) => id)
    })
  }

  function startMarquee(press: PointerEvent): void {
    const additive = press.metaKey || press.ctrlKey || press.shiftKey
    // Copied at the press, so that clips the box leaves again drop out while those selected before
    // stay.
    const base = additive ? [...comp.selectedClipIds] : []
    const bounds = view.scroller.value?.getBoundingClientRect()
    if (!bounds) return
    follow({
      move({ clientX, clientY }) {
        const x = clamp(clientX, bounds.left, bounds.right)
        const y = clamp(clientY, bounds.top, bounds.bottom)
        const travel = Math.abs(x - press.clientX) + Math.abs(y - press.clientY)
        // Both axes add up: 3 px across and 2 px down are 5 and not yet enough. Once the box
        // exists, the check no longer applies and it may shrink to nothing.
        if (!marquee.value && travel <= START_TRAVEL) return
        const box = {
          left: Math.min(x, press.clientX),
          top: Math.min(y, press.clientY),
          right: Math.max(x, press.clientX),
          bottom: Math.max(y, press.clientY),
        }
        marquee.value = box
        const chosen = [...new Set([...base, ...clipsTouching(box)])]
        const selected = comp.selectedClipIds
        // Order matters in this comparison. Skipping an equal selection spares the store a write
        // on each move.
        const isSame = chosen.length === selected.length && chosen.every((id, i) => id === selected[i])
        if (!isSame) comp.setSelection(chosen)
      },
      release() {
        // A plain click on the lanes clears the selection; with a modifier key held it is kept.
        if (!marquee.value && !additive) comp.clearSelection()
      },
      finish() {
        marquee.value = null
      },
    })
  }

  return { marquee, startMarquee }
}

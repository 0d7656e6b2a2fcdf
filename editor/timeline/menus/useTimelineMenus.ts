/*
 * Keeps the one open menu of the timeline and the layer being renamed. Menus refer to clips and
 * layers by id, and two watchers clear the state as soon as the id no longer leads to anything in
 * the composition.
 */
import { ref, shallowRef, watch } from 'vue'
import type { CompositionStore } from '../../model/store'
import type { EditorClip, EditorTrack } from '../../model/types'
import type { TimelineView } from '../useTimelineView'
import { menuPlace, type MenuPlace } from '../../menus/menuPlace'

export type OpenMenu = MenuPlace &
  (
    | { kind: 'layer'; trackId: string }
    | { kind: 'lane'; atMs: number }
    | { kind: 'clip'; clipId: string }
    | { kind: 'fade'; clipId: string; edge: 'in' | 'out' }
  )

/** Which of the timeline's menus is open, where and for what. */
export function useTimelineMenus(comp: CompositionStore, view: TimelineView) {
  // One value for the four kinds, so opening a menu replaces the one before it.
  const open = shallowRef<OpenMenu | null>(null)
  const renamingId = ref<string | null>(null)

  const isLayerGone = (id: string) => comp.trackKindOf(id) === null
  function isGone(menu: OpenMenu): boolean {
    // Covers clip and fade menus; a lane menu names neither clip nor layer and so is never gone.
    if ('clipId' in menu) return comp.clipById(menu.clipId) === null
    return 'trackId' in menu && isLayerGone(menu.trackId)
  }
  // Otherwise undo would open it again.
  watch(
    () => open.value && isGone(open.value),
    gone => gone && (open.value = null),
  )
  watch(
    () => renamingId.value && isLayerGone(renamingId.value),
    gone => gone && (renamingId.value = null),
  )

  return {
    open,
    /** The layer whose name is being written. */
    renamingId,
    close: () => (open.value = null),

    openLayerMenu(event: MouseEvent, track: EditorTrack): void {
      open.value = { kind: 'layer', trackId: track.id, ...menuPlace(event) }
    },
    openLaneMenu(event: MouseEvent): void {
      // The time is fixed when the menu opens, so later scrolling or zooming doesn't change where
      // its actions apply.
      const atMs = Math.round(view.msAtLaneX(view.laneXAt(event.clientX)))
      open.value = { kind: 'lane', atMs, ...menuPlace(event) }
    },
    openClipMenu(event: MouseEvent, clip: EditorClip): void {
      // A clip within a selection keeps it, so that the menu can act on several clips.
      if (!comp.selectedClipIds.includes(clip.id)) comp.selectClip(clip.id)
      open.value = { kind: 'clip', clipId: clip.id, ...menuPlace(event) }
    },
    openFadeMenu(event: MouseEvent | KeyboardEvent, clip: EditorClip, edge: 'in' | 'out'): void {
      open.value = { kind: 'fade', clipId: clip.id, edge, ...menuPlace(event) }
    },
  }
}

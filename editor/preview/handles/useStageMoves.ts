/*
 * Turns presses on layers and titles into new positions. A press selects the clip at once, then
 * `useStageDrag` reports the moves, `place` snaps the wanted position and writes it through the
 * open edit, and `guides` holds the lines touched for the stage to show. Layers and titles share
 * one drag, so starting either ends the other.
 */
import { shallowRef } from 'vue'
import type { TouchedGuide } from '../../model/motion/snapGuides'
import { clamp } from '../../model/numbers'
import type { PreviewContext } from '../previewContext'
import type { PreviewLayer, PreviewText } from '../stageContract'
import { layerExtent, NO_EXTENT, snapPosition } from './snapping'
import type { StageEdit } from './stageEdit'
import { useStageDrag } from './useStageDrag'

const GESTURE_THRESHOLD_PX = 3

/** Placing layers and titles by dragging them. */
export function useStageMoves(preview: PreviewContext) {
  const { comp, playback, playerMode, stage } = preview
  /** What the dragged element snaps to right now. */
  const guides = shallowRef<readonly TouchedGuide[]>([])
  const drag = useStageDrag(preview)

  /** Shift places freely. */
  function place(
    clipId: string,
    event: PointerEvent,
    wanted: { xPct: number; yPct: number },
    extent: { width: number; height: number },
    write: StageEdit['writeTextPosition'],
  ) {
    // Read at each move, so Shift can be pressed or let go in the middle of a drag.
    const placed = event.shiftKey ? { ...wanted, guides: [] } : snapPosition(preview, clipId, wanted, extent)
    guides.value = placed.guides
    write({ xPct: placed.xPct, yPct: placed.yPct })
  }
  // Also runs after a press that never became a drag.
  const clearGuides = () => (guides.value = [])

  function moveLayer({ clipId }: PreviewLayer, press: PointerEvent) {
    if (playerMode.value || press.button !== 0) return
    const clip = clipId && comp.clipById(clipId)
    if (!clip) return
    comp.selectClip(clip.id)
    // Taken once at the press. Each move is reckoned from here and not from the last snapped
    // place, so a layer comes loose again when the pointer moves on.
    const from = comp.transformAtPlayhead(clip, playback.playheadMs.value)
    const extent = layerExtent(preview, clip)
    drag(press, {
      clipId: clip.id,
      thresholdPx: GESTURE_THRESHOLD_PX,
      move(edit, event) {
        // Measured at each move, since the stage may change its size on the page meanwhile.
        const frame = stage.value?.getBoundingClientRect()
        if (!frame) return
        const wanted = {
          xPct: from.xPct + ((event.clientX - press.clientX) / frame.width) * 100,
          yPct: from.yPct + ((event.clientY - press.clientY) / frame.height) * 100,
        }
        place(clip.id, event, wanted, extent, edit.writeLayerTransform)
      },
      finish: clearGuides,
    })
  }

  /** A title's centre follows the pointer itself. */
  function moveTextLayer({ clipId }: PreviewText, press: PointerEvent) {
    if (playerMode.value || press.button !== 0) return
    comp.selectedClipId = clipId
    drag(press, {
      clipId,
      thresholdPx: GESTURE_THRESHOLD_PX,
      move(edit, event) {
        const frame = stage.value?.getBoundingClientRect()
        if (!frame) return
        // Held within 0 to 100, so a title's centre stays on the frame even when the pointer
        // leaves it.
        const wanted = {
          xPct: clamp(((event.clientX - frame.left) / frame.width) * 100, 0, 100),
          yPct: clamp(((event.clientY - frame.top) / frame.height) * 100, 0, 100),
        }
        // Without an extent a title snaps by its centre, not by its edges.
        place(clipId, event, wanted, NO_EXTENT, edit.writeTextPosition)
      },
      finish: clearGuides,
    })
  }

  return { guides, moveLayer, moveTextLayer }
}

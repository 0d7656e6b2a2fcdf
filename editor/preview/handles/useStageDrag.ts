/*
 * Follows one pointer from press to release and hands its moves to the caller, together with an
 * edit that is one undo step. The edit is opened at the first move that gets past the threshold,
 * so a mere click leaves no step. One drag runs at a time: `stop` is shared, and a new press or
 * the end of the scope closes the drag before it.
 */
import { onScopeDispose } from 'vue'
import { ownerWindowOf } from '../../model/ownerWindow'
import type { PreviewContext } from '../previewContext'
import { beginStageGesture, type StageEdit } from './stageEdit'

interface StageDrag {
  clipId: string
  /** Travel in pixels, across and down together, that turns the press into a drag. */
  thresholdPx?: number
  move(edit: StageEdit, event: PointerEvent): void
  finish?(): void
}

/** Follows a press on the stage to its release, in whichever window shows the stage. */
export function useStageDrag(preview: PreviewContext) {
  let stop = () => {}
  onScopeDispose(() => stop())

  return function drag(press: PointerEvent, { clipId, thresholdPx = 0, move, finish }: StageDrag): void {
    stop()
    const view = ownerWindowOf(preview.stage.value)
    let edit: StageEdit | null = null

    function follow(event: PointerEvent) {
      if (event.pointerId !== press.pointerId) return
      const travel = Math.abs(event.clientX - press.clientX) + Math.abs(event.clientY - press.clientY)
      // Checked until the edit is open; after that, moves back towards the press count too.
      if (!edit && travel < thresholdPx) return
      if (!preview.comp.clipById(clipId)) return stop()
      edit ??= beginStageGesture(preview, clipId)
      move(edit, event)
    }
    const release = (event: PointerEvent) => event.pointerId === press.pointerId && stop()

    view.addEventListener('pointermove', follow)
    view.addEventListener('pointerup', release)
    view.addEventListener('pointercancel', release)
    stop = () => {
      // Reset first, so that a further call cannot end the gesture twice.
      stop = () => {}
      view.removeEventListener('pointermove', follow)
      view.removeEventListener('pointerup', release)
      view.removeEventListener('pointercancel', release)
      edit?.end()
      finish?.()
    }
  }
}

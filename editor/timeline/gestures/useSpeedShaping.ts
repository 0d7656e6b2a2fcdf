import { computed, onScopeDispose, ref } from 'vue'
import type { CompositionStore } from '../../model/store'
import type { SpeedCurve } from '../../model/types'
import type { TimelineView } from '../useTimelineView'

/**
 * The phase in which a clip's speed line is a curve to draw. Each stroke is a step of the editor's own undo, so
 * that every way to undo takes back the same; once the phase is over, its strokes are one step.
 */
export function useSpeedShaping(comp: CompositionStore, view: TimelineView) {
  const speedEditClipId = ref<string | null>(null)
  /** Steps that the history had when the phase began, and after its latest stroke. */
  const depthBefore = ref(0)
  const depthAfter = ref(0)
  let strokes = 0
  let isDrawing = false

  const isOpen = () => speedEditClipId.value !== null

  function speedCurveCommit(): void {
    if (!isDrawing) return
    isDrawing = false
    const depth = comp.historyDepth
    comp.endGesture()
    depthAfter.value = comp.historyDepth
    if (depthAfter.value > depth) strokes += 1
  }

  function endSpeedEdit(): void {
    if (!isOpen()) return
    speedCurveCommit()
    speedEditClipId.value = null
    // Whatever else was edited meanwhile keeps its own steps.
    const onlyStrokes = comp.historyDepth - depthBefore.value <= strokes
    comp.coalesceHistory(onlyStrokes ? depthBefore.value : comp.historyDepth)
  }
  onScopeDispose(endSpeedEdit)

  return {
    speedEditClipId,
    canUndoStroke: computed(() => isOpen() && comp.historyDepth > depthBefore.value),
    canRedoStroke: computed(() => isOpen() && comp.canRedo && comp.historyDepth < depthAfter.value),

    beginSpeedEdit(clipId: string): void {
      endSpeedEdit()
      if (!comp.clipById(clipId)) return
      speedEditClipId.value = clipId
      depthBefore.value = depthAfter.value = comp.historyDepth
      strokes = 0
      view.scrollClipIntoView(clipId)
    },
    endSpeedEdit,

    speedCurveInput(clipId: string, curve: SpeedCurve): void {
      if (!isDrawing) comp.beginGesture()
      isDrawing = true
      comp.setSpeedCurve(clipId, curve, { snapshot: false })
    },
    speedCurveCommit,

    undoSpeedCurveEdit: () => comp.undo(),
    redoSpeedCurveEdit: () => comp.redo(),
  }
}

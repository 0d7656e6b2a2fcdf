import { onScopeDispose } from 'vue'
import type { PreviewContext } from '../previewContext'
import { beginStageGesture, type StageEdit } from './stageEdit'

const DIRECTIONS: Record<string, { x: number; y: number } | undefined> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}
const LARGE_STEP_PX = 10

/**
 * Alt and an arrow move the selected layer by one pixel of the composition, with Shift by ten; the arrows alone
 * belong to the playhead. All until the keys are released is one undo step.
 */
export function useStageNudge(preview: PreviewContext) {
  const { comp, playerMode, layers, texts } = preview
  let nudged: { clipId: string; edit: StageEdit } | null = null

  function end() {
    nudged?.edit.end()
    nudged = null
  }
  onScopeDispose(end)

  function onKeydown(event: KeyboardEvent) {
    const direction = DIRECTIONS[event.key]
    const clipId = comp.selectedClipId
    const isShown = [...layers.value, ...texts.value].some(shown => shown.clipId === clipId)
    if (!direction || !event.altKey || playerMode.value || !clipId || !isShown) return
    event.preventDefault()
    event.stopPropagation()
    if (nudged?.clipId !== clipId) {
      end()
      nudged = { clipId, edit: beginStageGesture(preview, clipId) }
    }
    const { edit } = nudged
    const { width, height } = comp.composition
    const { xPct, yPct } = edit.position()
    const stepPct = event.shiftKey ? 100 * LARGE_STEP_PX : 100
    const position = {
      xPct: xPct + (direction.x * stepPct) / width,
      yPct: yPct + (direction.y * stepPct) / height,
    }
    if (comp.clipById(clipId)?.text) edit.writeTextPosition(position)
    else edit.writeLayerTransform(position)
  }

  return { keydown: onKeydown, keyup: end, focusout: end }
}

import { computed, ref, shallowRef } from 'vue'
import type { CompositionStore } from '../../model/store'
import type { SpeedCurve } from '../../model/types'
import type { TimelineView } from '../useTimelineView'

const MAX_STROKES = 60
const live = { snapshot: false }

/** A curve as it was; null for a clip without one. */
type CurveThen = SpeedCurve | null

/**
 * The phase in which a clip's speed line is a curve to draw. It has an undo of its own for the strokes; to the
 * editor's undo the whole phase is one step.
 */
export function useSpeedShaping(comp: CompositionStore, view: TimelineView) {
  const speedEditClipId = ref<string | null>(null)
  const undoStrokes = shallowRef<CurveThen[]>([])
  const redoStrokes = shallowRef<CurveThen[]>([])
  /** Set from the first change of a stroke to its end. */
  let beforeStroke: { curve: CurveThen } | null = null

  const curveOf = (clipId: string): CurveThen =>
    JSON.parse(JSON.stringify(comp.clipById(clipId)?.speedCurve ?? null)) as CurveThen

  function forgetStrokes(): void {
    undoStrokes.value = []
    redoStrokes.value = []
    beforeStroke = null
  }

  function travel(from: typeof undoStrokes, to: typeof undoStrokes): void {
    const clipId = speedEditClipId.value
    const curve = from.value.at(-1)
    if (!clipId || curve === undefined || !comp.clipById(clipId)) return
    to.value = [...to.value, curveOf(clipId)]
    from.value = from.value.slice(0, -1)
    comp.setSpeedCurve(clipId, curve, live)
  }

  return {
    speedEditClipId,
    canUndoStroke: computed(() => undoStrokes.value.length > 0),
    canRedoStroke: computed(() => redoStrokes.value.length > 0),

    beginSpeedEdit(clipId: string): void {
      const clip = comp.clipById(clipId)
      if (!clip) return
      comp.pushHistory()
      speedEditClipId.value = clipId
      forgetStrokes()
      if (!clip.speedCurve) {
        const speed = clip.speed ?? 1
        const points = [0, 1].map(atPct => ({ atPct, speed }))
        comp.setSpeedCurve(clipId, { points, smooth: true }, live)
      }
      view.scrollClipIntoView(clipId)
    },

    endSpeedEdit(): void {
      speedEditClipId.value = null
      forgetStrokes()
    },

    speedCurveInput(clipId: string, curve: SpeedCurve): void {
      beforeStroke ??= { curve: curveOf(clipId) }
      comp.setSpeedCurve(clipId, curve, live)
    },

    speedCurveCommit(): void {
      if (!speedEditClipId.value || !beforeStroke) return
      undoStrokes.value = [...undoStrokes.value, beforeStroke.curve].slice(-MAX_STROKES)
      redoStrokes.value = []
      beforeStroke = null
    },

    undoSpeedCurveEdit: () => travel(undoStrokes, redoStrokes),
    redoSpeedCurveEdit: () => travel(redoStrokes, undoStrokes),
  }
}

export type SpeedShaping = ReturnType<typeof useSpeedShaping>

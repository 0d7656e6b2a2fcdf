/*
 * Handles drags of keyframes, effect spans and transition edges that lie on a clip. Each handler
 * notes the values at the press, marks the dragged item in a shallow ref and turns the pixel
 * travel into time at the current zoom. The store is changed during the drag itself, so new
 * positions are reckoned from the noted values and not from the stored ones. `finish` takes the
 * mark away again.
 */
import { shallowRef } from 'vue'
import { transitionWindow } from '../../model/clipTransitions'
import { MAX_TRANSITION_MS, MIN_TRANSITION_MS } from '../../model/limits'
import type { PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import type { EditorClip, FxSpan, Keyframe } from '../../model/types'
import type { TimelineView } from '../useTimelineView'
import type { liveDrag } from './pointer'

interface Dependencies {
  comp: CompositionStore
  playback: PlaybackClock
  view: TimelineView
  drag: ReturnType<typeof liveDrag>
}

export type FxDragMode = 'move' | 'start' | 'end'
const live = { snapshot: false }

/** A click on an effect shows it this far into its span, or at its middle if that comes first. */
const FX_LOOK_MS = 400

/** The length that a transition takes when one of its edges, both equally far from the cut, is dragged. */
export function draggedTransitionMs(
  originMs: number,
  travelMs: number,
  left: Pick<EditorClip, 'durationMs'>,
  right: Pick<EditorClip, 'durationMs'>,
): number {
  // Travel counts twice because both edges move: 500 ms pulled by 100 ms asks for 700, and a clip
  // of 600 ms caps that at 600. The upper limit is applied last, so it wins where a clip is
  // shorter than the minimum.
  const longest = Math.min(MAX_TRANSITION_MS, left.durationMs, right.durationMs)
  return Math.round(Math.min(Math.max(originMs + 2 * travelMs, MIN_TRANSITION_MS), longest))
}

/** Drags of what sits on the clips: keyframes, timed effects and the edges of transitions. */
export function useInnerDrags({ comp, playback, view, drag }: Dependencies) {
  const keyframe = shallowRef<{ clipId: string; atMs: number; moved: boolean } | null>(null)
  const fxId = shallowRef<string | null>(null)
  const transitionLeftId = shallowRef<string | null>(null)

  const msOf = (px: number) => (px / view.pxPerSec.value) * 1000

  return {
    keyframe,
    fxId,
    transitionLeftId,

    dragKeyframeDiamond(press: PointerEvent, clip: EditorClip, { atMs }: Keyframe): void {
      const { id, startMs } = clip
      // The store finds the keyframe by its time, so this follows where it was last placed, while
      // the target is still measured from `atMs`. A null answer leaves the last place standing.
      let currentMs = atMs
      keyframe.value = { clipId: id, atMs, moved: false }
      drag(press, {
        move({ dx }) {
          const placedMs = comp.moveKeyframe(id, currentMs, atMs + msOf(dx), live)
          if (placedMs === null) return
          currentMs = placedMs
          keyframe.value = { clipId: id, atMs: placedMs, moved: true }
          playback.seek(startMs + placedMs)
        },
        click() {
          playback.seek(startMs + atMs)
          comp.enterKeyframeEdit(id, atMs)
        },
        finish: () => (keyframe.value = null),
      })
    },

    dragFxSpan(press: PointerEvent, clip: EditorClip, span: FxSpan, mode: FxDragMode): void {
      const { id, startMs } = clip
      const spanStartMs = span.startMs
      const spanMs = span.durationMs
      fxId.value = span.id
      drag(press, {
        start: () => comp.selectFx(id, span.id),
        move({ dx }) {
          // The travel applies to the edge being held: a span from 1000 ms lasting 500 ms, with
          // its end dragged by 200 ms, gets 1700 as its target.
          const fromMs = mode === 'end' ? spanStartMs + spanMs : spanStartMs
          const toMs = fromMs + msOf(dx)
          const placedMs =
            mode === 'move'
              ? comp.moveFx(id, span.id, toMs, live)
              : comp.resizeFx(id, span.id, mode, toMs, live)
          if (placedMs !== null) playback.seek(startMs + placedMs)
        },
        click() {
          comp.selectFx(id, span.id)
          // A span of 600 ms is shown at 300 ms, its middle; one of 2000 ms at 400 ms.
          playback.seek(startMs + spanStartMs + Math.min(spanMs / 2, FX_LOOK_MS))
        },
        finish: () => (fxId.value = null),
      })
    },

    pressTransitionGrip(press: PointerEvent, leftClip: EditorClip, edge: 'l' | 'r'): void {
      // Looked up anew on each move, because the clips and the transition in it can change during
      // the drag; if the junction is gone, that move does nothing.
      const junctionNow = () => comp.mainJunctions.find(junction => junction.leftClip.id === leftClip.id)
      const { transitionAfter } = leftClip
      if (!transitionAfter) return
      const shown = transitionWindow(leftClip, junctionNow()?.rightClip)
      const originMs = shown?.durationMs ?? transitionAfter.durationMs
      transitionLeftId.value = leftClip.id
      drag(press, {
        move({ dx }) {
          const junction = junctionNow()
          if (!junction?.leftClip.transitionAfter) return
          // Pulling outwards lengthens on either side, so the left edge counts leftward travel as
          // positive.
          const travelMs = msOf(edge === 'l' ? -dx : dx)
          const durationMs = draggedTransitionMs(originMs, travelMs, junction.leftClip, junction.rightClip)
          comp.setTransition(leftClip.id, { ...junction.leftClip.transitionAfter, durationMs })
        },
        finish: () => (transitionLeftId.value = null),
      })
    },
  }
}

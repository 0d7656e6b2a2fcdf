import type { CompositionStore } from '../../model/store'
import { middleOf } from '../../model/store/placing'
import type { EditorClip, EditorTrack, FxSpan, Keyframe } from '../../model/types'
import { rowHeightOf } from '../geometry/rowLayout'
import { takeKey } from './pointer'

function beside<T extends { id: string }>(row: readonly T[], id: string, direction: number): T | undefined {
  return row[row.findIndex(one => one.id === id) + direction]
}

/**
 * Arrow keys do on a focused handle what dragging it does: a frame at a time, ten with Shift. Whole clips move
 * with Alt, since the bare arrow keys step the playhead.
 */
export function useKeyboardEdits(comp: CompositionStore) {
  const FRAMES_WITH_SHIFT = 10
  const FADE_STEP_MS = 100
  const TRANSITION_STEP_MS = 50
  const HEIGHT_STEP_PX = 8

  /** Signed time of a left or right arrow key, or null for other keys. The key then goes no further. */
  function stepMs(event: KeyboardEvent): number | null {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!direction) return null
    takeKey(event)
    return (direction * (event.shiftKey ? FRAMES_WITH_SHIFT : 1) * 1000) / Math.max(1, comp.composition.fps)
  }

  function moveBy(clip: EditorClip, byMs: number): void {
    const magnetTrackId = comp.composition.snapMode ? (comp.mainTrack?.id ?? null) : null
    const ids = comp.linkedSetOf(clip.id)
    let deltaMs = byMs
    if (clip.trackId === magnetTrackId) {
      // There a clip changes places with its neighbour.
      const neighbour = beside(comp.clipsOf(clip.trackId), clip.id, Math.sign(byMs))
      if (!neighbour) return
      deltaMs = middleOf(neighbour) - middleOf(clip) + Math.sign(byMs)
    }
    comp.commitDragPlan(comp.planDragMove(ids, clip.id, deltaMs, { magnetTrackId, pushNeighbors: true }))
  }

  /** The next layer of the same kind. */
  function layerBeside(trackId: string, direction: number): EditorTrack | undefined {
    const kind = comp.trackKindOf(trackId)
    return beside(
      comp.composition.tracks.filter(track => track.kind === kind),
      trackId,
      direction,
    )
  }

  function moveToLayer(clip: EditorClip, direction: 1 | -1): void {
    const target = layerBeside(clip.trackId, direction)
    if (target) comp.moveClipToTrack(clip.id, target.id, clip.startMs)
  }

  return {
    onClip(event: KeyboardEvent, clip: EditorClip): void {
      if (event.target !== event.currentTarget) return
      if (event.key === 'Enter') {
        takeKey(event)
        comp.selectClip(clip.id, event.metaKey || event.ctrlKey)
      } else if (event.altKey && (event.key === 'ArrowUp' || event.key === 'ArrowDown')) {
        takeKey(event)
        moveToLayer(clip, event.key === 'ArrowUp' ? -1 : 1)
      } else if (event.altKey) {
        const byMs = stepMs(event)
        if (byMs !== null) moveBy(clip, byMs)
      }
    },
    onTrimHandle(event: KeyboardEvent, clip: EditorClip, edge: 'start' | 'end'): void {
      const byMs = stepMs(event)
      if (byMs !== null) comp.trimLinked(clip.id, edge, byMs)
    },
    onFadeHandle(clip: EditorClip, edge: 'in' | 'out', direction: 1 | -1): void {
      const fadeMs = (edge === 'in' ? clip.fadeInMs : clip.fadeOutMs) ?? 0
      comp.asOneStep(() => comp.setClipFade(clip.id, edge, fadeMs + direction * FADE_STEP_MS))
    },
    onKeyframe(event: KeyboardEvent, clip: EditorClip, { atMs }: Keyframe): void {
      const byMs = stepMs(event)
      if (byMs !== null) comp.moveKeyframe(clip.id, atMs, atMs + byMs)
      else if (event.key === 'Enter') {
        takeKey(event)
        comp.enterKeyframeEdit(clip.id, atMs)
      }
    },
    onFxSpan(event: KeyboardEvent, clip: EditorClip, span: FxSpan): void {
      const resizes = event.altKey
      const byMs = stepMs(event)
      if (byMs !== null) {
        if (resizes) comp.resizeFx(clip.id, span.id, 'end', span.startMs + span.durationMs + byMs)
        else comp.moveFx(clip.id, span.id, span.startMs + byMs)
      } else if (event.key === 'Enter') {
        takeKey(event)
        comp.selectFx(clip.id, span.id)
      }
    },
    /** Answers the new length, or null for other keys. */
    transitionMs(event: KeyboardEvent, lengthMs: number): number | null {
      const byMs = stepMs(event)
      return byMs === null ? null : lengthMs + Math.sign(byMs) * TRANSITION_STEP_MS
    },
    onHeightGrip(event: KeyboardEvent, track: EditorTrack): void {
      const direction = { ArrowUp: -1, ArrowDown: 1 }[event.key]
      if (!direction) return
      takeKey(event)
      comp.asOneStep(() => comp.setTrackHeight(track.id, rowHeightOf(track) + direction * HEIGHT_STEP_PX))
    },
    onOrderGrip(event: KeyboardEvent, track: EditorTrack): void {
      const direction = { ArrowUp: -1, ArrowDown: 1 }[event.key]
      if (!direction) return
      takeKey(event)
      const other = layerBeside(track.id, direction)
      const place = direction < 0 ? 'before' : 'after'
      if (other) comp.asOneStep(() => comp.reorderTrackRelative(track.id, other.id, place))
    },
  }
}

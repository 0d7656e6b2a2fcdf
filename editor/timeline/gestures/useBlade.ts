/*
 * Runs the timeline's cut mode. Pointer moves lead to at most one hit test per animation frame,
 * whose result becomes both the line drawn over the clip and the time that playback scrubs to. A
 * press tests its own position again, then splits the clip or, beside every clip, ends the mode.
 * Setting `cutting` to false is enough to tidy up: the watcher's cleanup removes the key listener,
 * cancels a waiting frame and ends the scrub.
 */
import { onScopeDispose, ref, shallowRef, watch, type ComputedRef } from 'vue'
import { covers } from '../../model/media'
import type { PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { CLIP_INSET, type RowLayout } from '../geometry/rowLayout'
import type { TimelineView } from '../useTimelineView'

export interface CutLine {
  clipId: string
  ms: number
  top: number
  height: number
}

interface Dependencies {
  comp: CompositionStore
  playback: PlaybackClock
  view: TimelineView
  rows: ComputedRef<RowLayout>
}

/** Cut mode: a line follows the pointer over the clips, and a press cuts there. */
export function useBlade({ comp, playback, view, rows }: Dependencies) {
  const cutting = ref(false)
  const cutLine = shallowRef<CutLine | null>(null)
  // The frame still to run, kept with the window it was asked from, because only that window can
  // cancel it.
  let hover: { view: Window; frame: number } | null = null

  function bladeHitTest(clientX: number, clientY: number): CutLine | null {
    const surface = view.surface.value?.getBoundingClientRect()
    const x = view.laneXAt(clientX)
    if (!surface || x < 0) return null
    const ms = view.msAtLaneX(x)
    const y = clientY - surface.top
    for (const [trackId, { top, height }] of rows.value.places) {
      // Both borders of a row count as inside. The first row at this height decides: if it has no
      // clip at this time the answer is null, and no other row is tried.
      if (y < top || y > top + height) continue
      const clip = comp.clipsOf(trackId).find(clip => covers(clip, ms))
      return clip ? { clipId: clip.id, ms, top: top + CLIP_INSET, height: height - 2 * CLIP_INSET } : null
    }
    return null
  }

  function hideCutLine(): void {
    hover?.view.cancelAnimationFrame(hover.frame)
    hover = null
    cutLine.value = null
    playback.endScrub()
  }

  function bladeHover({ clientX, clientY }: PointerEvent): void {
    if (!cutting.value || hover) return
    const owner = view.ownerWindow()
    const frame = owner.requestAnimationFrame(() => {
      // Cleared first, so that the next pointer move can ask for a frame again whatever the test
      // finds.
      hover = null
      const hit = bladeHitTest(clientX, clientY)
      if (!hit) return hideCutLine()
      cutLine.value = hit
      playback.scrubTo(hit.ms, 'cut')
    })
    hover = { view: owner, frame }
  }

  function leaveOnEscape(event: KeyboardEvent): void {
    if (event.key === 'Escape') cutting.value = false
  }
  watch(cutting, (on, _, onCleanup) => {
    if (!on) return
    const owner = view.ownerWindow()
    owner.addEventListener('keydown', leaveOnEscape)
    onCleanup(() => {
      owner.removeEventListener('keydown', leaveOnEscape)
      hideCutLine()
    })
  })
  onScopeDispose(() => cutting.value && hideCutLine())

  return {
    cutting,
    cutLine,
    bladeHover,
    hideCutLine,
    /** A press beside every clip leaves cut mode. */
    pressSurface({ clientX, clientY, button }: PointerEvent): void {
      if (cutting.value && button === 0 && !bladeHitTest(clientX, clientY)) cutting.value = false
    },
    bladeCutAt({ clientX, clientY }: PointerEvent, clip: EditorClip): void {
      const hit = bladeHitTest(clientX, clientY)
      // Where the hit test does not land on this clip, the time of the line last shown is taken;
      // without a line, nothing is cut.
      const ms = hit?.clipId === clip.id ? hit.ms : cutLine.value?.ms
      if (ms !== undefined) comp.splitAtPlayhead(ms, clip.id)
    },
  }
}

/*
 * Tells holding a clip's speed line from dragging the clip. An animation-frame loop advances
 * `progress` while `follow` watches the pointer: travel of more than 6 px within the first 1500 ms
 * hands the press to `startMoveDrag`, otherwise `engaged` is set and vertical travel sets the
 * speed. The speed changes of one hold lie between one `beginGesture` and one `endGesture`.
 */
import { shallowRef } from 'vue'
import type { CompositionStore } from '../../model/store'
import { sliderToSpeed, speedToSlider } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'
import type { FollowPointer } from '../../services/usePointer'
import type { TimelineView } from '../useTimelineView'

const HOLD_MS = 1500
const MOVE_TRAVEL = 6
/** Vertical travel over the whole range of speeds. */
const RANGE_PX = 280

export interface SpeedHold {
  x: number
  y: number
  /** How much of the holding time has passed. */
  progress: number
  /** The clip's speed, once up and down change it. */
  speed: number | null
}

interface Dependencies {
  comp: CompositionStore
  view: TimelineView
  follow: FollowPointer
  startMoveDrag(clip: EditorClip, press: PointerEvent): void
}

/** Holding a clip's speed line still, then moving up and down, changes its speed. */
export function useHoldForSpeed({ comp, view, follow, startMoveDrag }: Dependencies) {
  const hold = shallowRef<SpeedHold | null>(null)

  function pressSpeedLine(press: PointerEvent, clip: EditorClip): void {
    if (!comp.selectedClipIds.includes(clip.id)) comp.selectClip(clip.id)
    const owner = view.ownerWindow()
    const startMs = owner.performance.now()
    let latest = press
    let engaged: { y: number; position: number } | null = null
    let frame = owner.requestAnimationFrame(wait)

    const speedOf = () => comp.clipById(clip.id)?.speed ?? 1
    function show(progress: number): void {
      hold.value = { x: latest.clientX, y: latest.clientY, progress, speed: engaged && speedOf() }
    }

    function wait(): void {
      const progress = Math.min(1, (owner.performance.now() - startMs) / HOLD_MS)
      // Overwritten with each request, so that `finish` cancels the frame that is really waiting.
      if (progress < 1) frame = owner.requestAnimationFrame(wait)
      else {
        comp.beginGesture()
        // Starts from where the pointer is now, not from the press, so a drift of up to 6 px while
        // holding causes no jump in speed.
        engaged = { y: latest.clientY, position: speedToSlider(speedOf()) }
      }
      show(progress)
    }

    show(0)
    const stop = follow({
      move(event) {
        latest = event
        if (engaged) {
          // Counted from the origin each time, so nothing adds up. Moving up raises the slider
          // position: 70 px add 70 / 280 = 0.25.
          comp.setClipSpeed(clip.id, sliderToSpeed(engaged.position - (event.clientY - engaged.y) / RANGE_PX))
          return show(1)
        }
        const travel = [event.clientX - press.clientX, event.clientY - press.clientY].map(Math.abs)
        if (Math.max(...travel) <= MOVE_TRAVEL) return
        stop()
        startMoveDrag(clip, press)
      },
      finish() {
        owner.cancelAnimationFrame(frame)
        if (engaged) comp.endGesture()
        hold.value = null
      },
    })
  }

  return { hold, pressSpeedLine }
}

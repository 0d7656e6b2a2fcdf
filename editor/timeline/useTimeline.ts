import { computed, inject, provide, shallowReactive, shallowRef, type InjectionKey } from 'vue'
import { TRACK_HEIGHTS } from '../model/limits'
import type { PlaybackClock } from '../model/playbackClock'
import type { CompositionStore } from '../model/store'
import type { EditorClip } from '../model/types'
import { isMac } from '../services/keyNames'
import { usePointer } from '../services/usePointer'
import { layOutRows } from './geometry/rowLayout'
import { useKeyboardEdits } from './gestures/keyboardEdits'
import type { NewLayerIntent } from './gestures/layerUnderPointer'
import { liveDrag, takePress } from './gestures/pointer'
import { useBlade } from './gestures/useBlade'
import { useClipDrag } from './gestures/useClipDrag'
import { useHoldForSpeed } from './gestures/useHoldForSpeed'
import { useInnerDrags } from './gestures/useInnerDrags'
import { useLayerDrags } from './gestures/useLayerDrags'
import { useMarquee } from './gestures/useMarquee'
import { useSpeedShaping } from './gestures/useSpeedShaping'
import { learnShapes } from './media/learnShapes'
import { useTimelineMenus } from './menus/useTimelineMenus'
import { useTimelineView, type TimelineElements } from './useTimelineView'

/** What tiles and menus ask of the panel's owner. */
export interface TimelineRequests {
  fillSlot(clipId: string): void
  replaceSource(clipId: string): void
  openTransition(leftClip: EditorClip): void
}

/** Everything that the parts of one timeline share: the view, the gestures, the phases and the menus. */
export function createTimeline(
  comp: CompositionStore,
  playback: PlaybackClock,
  elements: TimelineElements,
  requests: TimelineRequests,
) {
  const view = useTimelineView(comp, playback, elements)
  const newLayer = shallowRef<NewLayerIntent | null>(null)
  const ghostRow = computed(
    () => newLayer.value && { ...newLayer.value, height: TRACK_HEIGHTS[newLayer.value.kind] },
  )
  const rows = computed(() => layOutRows(comp.composition.tracks, ghostRow.value))

  const follow = usePointer(view.ownerWindow)
  const drag = liveDrag(follow, comp)
  const clips = useClipDrag({ comp, playback, view, rows, newLayer, follow })
  const blade = useBlade({ comp, playback, view, rows })
  const { hold, pressSpeedLine } = useHoldForSpeed({ comp, view, follow, startMoveDrag: clips.startMoveDrag })
  const shaping = useSpeedShaping(comp, view)
  const capture = keyframeCapture(comp)
  learnShapes(comp)

  /** A set, so that only the clips hear of it that the pointer enters or leaves, not all of them. */
  const pointedIds = shallowReactive(new Set<string>())
  const selected = computed(() => new Set(comp.selectedClipIds))
  /** While one clip is being worked on in a phase, the others are dimmed. */
  const phaseClipId = computed(() => shaping.speedEditClipId.value ?? capture.clipId.value)

  /** Runs a press on a part of a clip; in cut mode it cuts there instead. */
  function pressOrCut(press: PointerEvent, clip: EditorClip, begin: () => void): void {
    if (press.button !== 0) return
    takePress(press)
    if (blade.cutting.value) blade.bladeCutAt(press, clip)
    else begin()
  }

  const marquee = useMarquee({ comp, view, rows, follow })

  return {
    comp,
    playback,
    requests,
    view,
    rows,
    ghostRow,
    clips,
    blade,
    hold,
    shaping,
    capture,
    selected,
    /** Whether a clip shows its handles; none does while clips are dragged over others. */
    isHovered: (id: string) => pointedIds.has(id) && !clips.isMoving.value,
    enterClip: (id: string) => void pointedIds.add(id),
    leaveClip: (id: string) => void pointedIds.delete(id),
    phaseClipId,
    marquee,
    inner: useInnerDrags({ comp, playback, view, drag }),
    layers: useLayerDrags({ comp, view, rows, drag }),
    keyboard: useKeyboardEdits(comp),
    menus: useTimelineMenus(comp, view),

    /** Beside every clip, in a layer or below the last one; in cut mode it only ends that mode. */
    pressEmpty(press: PointerEvent): void {
      if (press.button !== 0) return
      if (blade.cutting.value) blade.cutting.value = false
      else marquee.startMarquee(press)
    },
    pressClip: (press: PointerEvent, clip: EditorClip) =>
      pressOrCut(press, clip, () => clips.pressClip(press, clip, isMac)),
    pressTrimHandle: (press: PointerEvent, clip: EditorClip, edge: 'start' | 'end') =>
      pressOrCut(press, clip, () => clips.pressTrimHandle(press, clip, edge)),
    pressFadeHandle: (press: PointerEvent, clip: EditorClip, edge: 'in' | 'out') =>
      pressOrCut(press, clip, () => clips.pressFadeHandle(press, clip, edge)),
    pressSpeedLine: (press: PointerEvent, clip: EditorClip) =>
      pressOrCut(press, clip, () => {
        // These presses mean the clip, whatever of it lies under the pointer.
        if (press.ctrlKey || press.metaKey) clips.pressClip(press, clip, isMac)
        else pressSpeedLine(press, clip)
      }),
  }
}

/** The phase in which changes made elsewhere land in a keyframe; the timeline shows which one. */
function keyframeCapture(comp: CompositionStore) {
  const recorded = computed(() => (comp.kfEdit?.recording ? comp.kfEdit : null))
  return {
    clipId: computed(() => recorded.value?.clipId ?? null),
    atMs: computed(() => recorded.value?.atMs ?? 0),
  }
}

export type Timeline = ReturnType<typeof createTimeline>

const timelineKey: InjectionKey<Timeline> = Symbol('timeline')

export function provideTimeline(timeline: Timeline): void {
  provide(timelineKey, timeline)
}

export function useTimeline(): Timeline {
  const timeline = inject(timelineKey)
  if (!timeline) throw new Error('Parts of the timeline only work inside EditorTimeline')
  return timeline
}

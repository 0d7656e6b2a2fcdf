/*
 * Carries the gestures on clips and on the ruler from press to release. `begin` fills `drag` and
 * hands the pointer to `follow`; moves past the threshold update `drag` and call `previewDrag`, as
 * does auto-scrolling when the lanes pass under a still pointer. Moves and trims are only
 * rehearsed into `previews` and reach the store in `finishDrag`, whereas fades are written to the
 * store during the drag, within one gesture, and the playhead seeks at once. `reset` clears the
 * state that `finishDrag` reads, so it has to come after it.
 */
import { computed, onScopeDispose, ref, shallowReactive, shallowRef, toRaw, type ComputedRef } from 'vue'
import type { PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import { clipEndMs } from '../../model/media'
import {
  deltaToSnap,
  findSnap,
  type DragOptions,
  type DragPlan,
  type SnapLatch,
} from '../../model/store/dragPlan'
import type { EditorClip } from '../../model/types'
import { pictureAspect } from '../../render/capture/pictureAspect'
import type { FollowPointer } from '../../services/usePointer'
import type { RowLayout } from '../geometry/rowLayout'
import { edgeScrollSpeed } from '../geometry/scale'
import type { TimelineView } from '../useTimelineView'
import { dropPlaceAt, type NewLayerIntent } from './layerUnderPointer'
import {
  isPulledPastLimit,
  isSamePlace,
  rehearseMove,
  rehearseTrim,
  type ClipPreview,
  type ClipPreviews,
  type TrimEdge,
} from './rehearsal'
import { DRAG_THRESHOLD } from './pointer'

/** The gesture in progress; set from the press to the release. */
export interface TimelineDrag {
  kind: 'playhead' | 'move' | 'trim-start' | 'trim-end' | 'fade-in' | 'fade-out'
  clipId: string | null
  startClientX: number
  startScrollLeft: number
  clientX: number
  clientY: number
  /**
   * The fade's length at the press. The stored length changes during the drag, so the whole travel
   * is added to this one.
   */
  originFadeMs: number
  /** The pointer's travel as time, what was scrolled meanwhile included. */
  previewDeltaMs: number
  snapLatch: SnapLatch | null
  /**
   * The pull before snapping at the last step, unlike `previewDeltaMs`, which a trim overwrites
   * with the snapped value.
   */
  lastPlannedDeltaMs?: number
}

/** In pixels. */
const SNAP_TOLERANCE = 12
/**
 * Both distances become time at the current zoom: at 100 px per second, 12 px are 120 ms and 8 px
 * are 80 ms.
 */
const SNAP_RELEASE = 8
/** A neighbour overlapped by less than this is not pushed aside. */
const DISPLACE_MIN = 56
/**
 * Caps the time that one scroll step makes up for: after a stall of 300 ms only 50 ms count, so
 * the lanes do not leap.
 */
const LONGEST_FRAME_S = 0.05
/**
 * Outlasts the 200 ms glide home, so that `glideMs` does not turn null while tiles are still under
 * way.
 */
const SETTLING_MS = 240
/** How long a tile takes to get out of the way, and to where a gesture has put it. */
const GLIDE_MS = { aside: 180, home: 200 }

interface Dependencies {
  comp: CompositionStore
  playback: PlaybackClock
  view: TimelineView
  rows: ComputedRef<RowLayout>
  /** Shared with the row layout, which makes room for the new layer. */
  newLayer: { value: NewLayerIntent | null }
  follow: FollowPointer
}

/** Moving clips, trimming their ends, dragging fades and scrubbing: shown live, committed on release. */
export function useClipDrag({ comp, playback, view, rows, newLayer, follow }: Dependencies) {
  /** Only what the drawing needs, so that it is not redrawn on every move of the pointer. */
  const held = shallowRef<{ kind: TimelineDrag['kind']; clipId: string | null } | null>(null)
  const moved = ref(false)
  const atCap = ref(false)
  const movingIds = shallowRef<ReadonlySet<string>>(new Set())
  const dropTrackId = ref<string | null>(null)
  const snap = shallowRef<{ ms: number; clipIds: readonly string[]; trackIds: readonly string[] } | null>(
    null,
  )
  const settling = ref(false)
  // Places drawn instead of the stored ones, by clip id. As the store stays untouched during a
  // move or trim, each step is worked out afresh from the clip's original place.
  const previews = shallowReactive<ClipPreviews>(new Map())

  let drag: TimelineDrag | null = null
  // The outcome of the last move step; the release commits this very plan and does not work out a
  // new one.
  let plan: DragPlan | null = null
  let settleTimer: ReturnType<typeof setTimeout> | undefined
  let scrolling: { view: Window; frame: number; atMs: number | null } | null = null

  const plainClip = (id: string | null) => toRaw(comp.clipById(id ?? ''))
  const magnetTrackId = () => (comp.composition.snapMode ? (comp.mainTrack?.id ?? null) : null)

  /** Tiles redraw only when their own preview changed. */
  function show(next: ClipPreviews): void {
    for (const id of previews.keys()) if (!next.has(id)) previews.delete(id)
    for (const [id, preview] of next) {
      const shown = previews.get(id)
      // An equal preview is not set again, since a new object under the same key would count as a
      // change and redraw the tile.
      if (!shown || !isSamePlace(shown, preview)) previews.set(id, preview)
    }
  }

  function begin(press: PointerEvent, kind: TimelineDrag['kind'], clip: EditorClip | null): void {
    const { clientX, clientY } = press
    const startScrollLeft = view.scroller.value?.scrollLeft ?? 0
    const originFadeMs = (kind === 'fade-in' ? clip?.fadeInMs : clip?.fadeOutMs) ?? 0
    drag = {
      kind,
      clipId: clip?.id ?? null,
      startClientX: clientX,
      startScrollLeft,
      clientX,
      clientY,
      originFadeMs,
      previewDeltaMs: 0,
      snapLatch: null,
    }
    held.value = { kind, clipId: clip?.id ?? null }
    moved.value = false
    follow({ move: event => dragPointerMove(press, event), release: finishDrag, finish: reset })
  }

  function startMoveDrag(clip: EditorClip, press: PointerEvent): void {
    void pictureAspect(clip) // which a drop may need before its turn comes
    // Fixed at the press: a selection that changes during the drag does not alter what moves.
    movingIds.value = movingSetOf(clip)
    begin(press, 'move', clip)
  }

  /** What moves along: the other selected clips, and whatever is linked to any of them. */
  function movingSetOf(clip: EditorClip): Set<string> {
    const selected = comp.selectedClipIds
    // The selection counts only if it holds several clips, the held one among them. The Set drops
    // clips reached both by selection and by link.
    const chosen = selected.length > 1 && selected.includes(clip.id) ? selected : [clip.id]
    return new Set([...chosen, ...chosen.flatMap(id => comp.linkedSetOf(id))])
  }

  function dragPointerMove(press: PointerEvent, { clientX, clientY }: PointerEvent): void {
    if (!drag) return
    // The playhead follows at once; anything else waits until the travel on one axis reaches the
    // threshold. Once `moved` is set, coming back to the start does not turn the drag into a click
    // again.
    if (drag.kind !== 'playhead' && !moved.value) {
      const isNear = (a: number, b: number) => Math.abs(a - b) < DRAG_THRESHOLD
      if (isNear(clientX, press.clientX) && isNear(clientY, press.clientY)) return
      moved.value = true
      // Opened only when a fade starts to change and closed in `reset` under the same condition,
      // which keeps the two calls paired.
      if (isFade(drag.kind)) comp.beginGesture()
    }
    Object.assign(drag, { clientX, clientY })
    if (drag.kind === 'move') startAutoScroll()
    previewDrag(drag)
  }

  function previewDrag(drag: TimelineDrag): void {
    // Scrolling counts as travel: 100 px by the pointer and 50 px scrolled, at 100 px per second,
    // give 1500 ms.
    const scrolled = (view.scroller.value?.scrollLeft ?? 0) - drag.startScrollLeft
    const deltaMs = ((drag.clientX - drag.startClientX + scrolled) / view.pxPerSec.value) * 1000
    drag.previewDeltaMs = deltaMs
    if (drag.kind === 'playhead') return playback.seek(view.msAtLaneX(view.laneXAt(drag.clientX)))

    const clip = plainClip(drag.clipId)
    // The clip can be gone from the store in mid-drag; with the plan dropped, the release of a
    // move commits nothing.
    if (!clip) {
      plan = null
      return show(new Map())
    }
    // The two fades take the travel with opposite signs: 300 ms pulled by -200 ms becomes 100 ms
    // for a fade in and 500 ms for a fade out. Neither is asked to go below zero.
    if (drag.kind === 'move') planMoveDrag(drag, clip, deltaMs)
    else if (drag.kind === 'fade-in')
      comp.setClipFade(clip.id, 'in', Math.max(0, drag.originFadeMs + deltaMs))
    else if (drag.kind === 'fade-out')
      comp.setClipFade(clip.id, 'out', Math.max(0, drag.originFadeMs - deltaMs))
    else previewTrimDrag(drag, clip, drag.kind === 'trim-start' ? 'start' : 'end')
  }

  function previewTrimDrag(drag: TimelineDrag, clip: EditorClip, edge: TrimEdge): void {
    // Read before `snapTrim` replaces `previewDeltaMs`: the limit is judged by the raw pull, the
    // trim by the snapped one.
    const pulledMs = drag.previewDeltaMs
    const caught = snapTrim(drag, clip, edge)
    const trimmed = rehearseTrim(comp, clip, edge, drag.previewDeltaMs)
    show(trimmed)
    const shown = trimmed.get(clip.id) ?? clip
    atCap.value = isPulledPastLimit(clip, shown, edge, pulledMs)
    // The rehearsal can stop the edge short of the catch, so the mark appears only when the edge
    // stands within 1 ms of it.
    const isThere = caught && Math.abs(edgeOf(shown, edge) - caught.ms) < 1
    if (isThere) markSnap(caught.ms, caught.clipIds, [clip.trackId])
    else snap.value = null
    // At the end edge the scrub goes to one millisecond before the end: a clip that starts at 2000
    // ms and lasts 1000 ms shows 2999.
    if (edge === 'start') playback.scrubTo(shown.startMs, 'in')
    else playback.scrubTo(Math.max(0, shown.startMs + shown.durationMs - 1), 'out')
  }

  /** Lets the dragged edge catch at the edges of clips on other layers; answers where, and at which clips. */
  function snapTrim(drag: TimelineDrag, clip: EditorClip, edge: TrimEdge) {
    // Linked clips are trimmed along on release, so their edges are no fixed target to catch at.
    const linked = comp.linkedSetOf(clip.id)
    const others = toRaw(toRaw(comp.composition).clips)
      .map(toRaw)
      .filter(other => other.trackId !== clip.trackId && !linked.includes(other.id))
    const edges = [{ edge, atMs: edgeOf(clip, edge) }]
    const pulledMs = drag.previewDeltaMs
    drag.snapLatch = findSnap(edges, pulledMs, others, snapOptions(drag))
    drag.lastPlannedDeltaMs = pulledMs
    if (!drag.snapLatch) return null
    // Written back into the drag, so that the rehearsal and the commit on release use the same
    // snapped travel.
    drag.previewDeltaMs = deltaToSnap(drag.snapLatch, edges)
    const ms = drag.snapLatch.at
    const touching = others.filter(other => other.startMs === ms || clipEndMs(other) === ms)
    return { ms, clipIds: touching.map(({ id }) => id) }
  }

  function snapOptions(drag: TimelineDrag): DragOptions {
    const msPerPx = 1000 / view.pxPerSec.value
    const isSnapping = comp.composition.snapMode
    return {
      snapEnabled: isSnapping,
      snapTolMs: isSnapping ? SNAP_TOLERANCE * msPerPx : 0,
      snapReleaseMs: SNAP_RELEASE * msPerPx,
      snapLatch: drag.snapLatch,
      prevDeltaMs: drag.lastPlannedDeltaMs,
      playheadMs: playback.playheadMs.value,
    }
  }

  function planMoveDrag(drag: TimelineDrag, clip: EditorClip, deltaMs: number): void {
    // Has to come first, because it sets `dropTrackId` and `newLayer`, which the plan reads.
    findDropPlace(drag, clip)
    const msPerPx = 1000 / view.pxPerSec.value
    // The pull goes in unsnapped; the plan brings back the latch, which is kept for the next step.
    // At 100 px per second, the 56 px for pushing a neighbour aside are 560 ms.
    plan = comp.planDragMove([...movingIds.value], clip.id, deltaMs, {
      targetTrackId: dropTrackId.value,
      newLayer: newLayer.value?.place ?? null,
      ...snapOptions(drag),
      displaceMinMs: DISPLACE_MIN * msPerPx,
      pushNeighbors: true,
      magnetTrackId: magnetTrackId(),
    })
    drag.snapLatch = plan.snapLatch
    drag.lastPlannedDeltaMs = deltaMs
    const next = rehearseMove(comp, plan)
    show(next)
    showSnap(plan, next.get(clip.id), clip.id)
  }

  /** Only a clip on its own, with what is linked to it, can change layers. */
  function findDropPlace({ clientY }: TimelineDrag, clip: EditorClip): void {
    const linked = comp.linkedSetOf(clip.id)
    const kind = comp.trackKindOf(clip.trackId)
    const surface = view.surface.value
    // False as soon as one moving clip is not linked to the held one, as in a wider selection.
    // Such a group gets neither a target track nor a new layer.
    const isAlone = [...movingIds.value].every(id => linked.includes(id))
    if (!surface || !kind || !isAlone) {
      newLayer.value = null
      dropTrackId.value = null
      return
    }
    const y = clientY - surface.getBoundingClientRect().top
    const { tracks } = toRaw(comp.composition)
    const place = dropPlaceAt(y, clip.trackId, tracks, rows.value, comp.canAddTrack(kind))
    // Replaced only when the index differs, so that an unchanged intent keeps its object and gives
    // the row layout no cause to run again.
    if (place.newLayer?.index !== newLayer.value?.index) newLayer.value = place.newLayer
    dropTrackId.value = place.trackId
  }

  function showSnap(plan: DragPlan, landing: ClipPreview | undefined, clipId: string): void {
    const planned = plan.moves.find(({ id }) => id === clipId)
    // Where the magnetic track closed up further than the plan says, its mark would stand in the wrong place.
    const hasClosedUp = landing && planned && landing.startMs !== planned.startMs
    const ms = hasClosedUp ? landing.startMs : plan.snapMs
    const clipIds = hasClosedUp ? [] : plan.snapClipIds
    if (ms === null) {
      snap.value = null
      return
    }
    const ofMoved = plan.moves.flatMap(({ trackId }) => trackId ?? [])
    markSnap(ms, clipIds, ofMoved)
  }

  function markSnap(ms: number, clipIds: readonly string[], ofDragged: readonly string[]): void {
    const ofClips = clipIds.flatMap(id => plainClip(id)?.trackId ?? [])
    const trackIds = [...new Set([...ofDragged, ...ofClips])]
    snap.value = trackIds.length > 0 ? { ms, clipIds, trackIds } : null
  }

  // ---- Scrolling while a clip is held near an edge ----

  function startAutoScroll(): void {
    // Called on each move of a clip drag, but only the first call starts the loop.
    if (scrolling) return
    const owner = view.ownerWindow()
    scrolling = { view: owner, frame: owner.requestAnimationFrame(autoScrollStep), atMs: null }
  }

  function autoScrollStep(nowMs: number): void {
    const scroller = view.scroller.value
    if (!scrolling || !drag || !scroller) return
    // Asked for ahead of the speed check, so that the loop keeps running away from the edges and
    // can scroll as soon as the pointer nears one.
    scrolling.frame = scrolling.view.requestAnimationFrame(autoScrollStep)
    const seconds = scrolling.atMs === null ? 0 : Math.min(LONGEST_FRAME_S, (nowMs - scrolling.atMs) / 1000)
    scrolling.atMs = nowMs
    const { left, right } = scroller.getBoundingClientRect()
    const speed = edgeScrollSpeed(drag.clientX, left, right)
    if (speed === 0 || seconds === 0) return
    const before = scroller.scrollLeft
    scroller.scrollLeft = Math.max(0, before + speed * seconds)
    // The browser stops at the end of the content; if nothing really scrolled, the travel is
    // unchanged and needs no new plan.
    if (scroller.scrollLeft !== before) previewDrag(drag)
  }

  function stopAutoScroll(): void {
    scrolling?.view.cancelAnimationFrame(scrolling.frame)
    scrolling = null
  }

  // ---- Release ----

  function finishDrag(): void {
    // A playhead drag has no clip and nothing left to commit, as it has been seeking all along.
    if (!drag?.clipId) return
    const { kind, clipId, previewDeltaMs } = drag
    if (!moved.value) {
      // A plain click on one of several selected clips leaves that one selected.
      if (kind === 'move' && comp.selectedClipIds.length > 1) comp.selectClip(clipId)
    } else if (kind === 'move') {
      if (plan && comp.commitDragPlan(plan)) startSettling()
    } else if (!isFade(kind)) {
      startSettling()
      comp.trimLinked(clipId, kind === 'trim-start' ? 'start' : 'end', previewDeltaMs)
    }
  }

  function reset(): void {
    stopAutoScroll()
    if (drag && moved.value && isFade(drag.kind)) comp.endGesture()
    drag = null
    plan = null
    held.value = null
    moved.value = false
    atCap.value = false
    newLayer.value = null
    dropTrackId.value = null
    snap.value = null
    movingIds.value = new Set()
    show(new Map())
    playback.endScrub()
  }

  /** For a moment, tiles glide to where they belong. */
  function startSettling(): void {
    settling.value = true
    // A second release within 240 ms gets its full time instead of being cut short by the first
    // timer.
    clearTimeout(settleTimer)
    settleTimer = setTimeout(() => (settling.value = false), SETTLING_MS)
  }
  onScopeDispose(() => clearTimeout(settleTimer))

  function select(clip: EditorClip): void {
    // A press inside a selection must not call `selectClip`, which would leave this clip alone and
    // no group to drag; a plain click does so on release.
    if (comp.selectedClipIds.includes(clip.id)) comp.selectedClipId = clip.id
    else comp.selectClip(clip.id)
  }

  const isMoving = computed(() => held.value?.kind === 'move' && moved.value)

  return {
    held,
    moved,
    atCap,
    previews,
    movingIds,
    dropTrackId,
    snap,
    settling,
    /** Clips are being moved, not just held. */
    isMoving,
    /** How long a tile glides to a new place now; null while tiles jump there. */
    glideMs: computed(() => {
      // Moving goes before settling, so a drag begun while tiles still glide home already uses the
      // 180 ms.
      if (isMoving.value) return GLIDE_MS.aside
      return settling.value ? GLIDE_MS.home : null
    }),
    startSettling,
    startMoveDrag,

    pressRuler(press: PointerEvent): void {
      begin(press, 'playhead', null)
      // Moves the playhead at the press itself, without waiting for the pointer to travel.
      if (drag) previewDrag(drag)
    },
    pressClip(press: PointerEvent, clip: EditorClip, isMac: boolean): void {
      if (press.metaKey || (press.ctrlKey && !isMac)) return comp.selectClip(clip.id, true)
      // Reached only on a Mac, where Ctrl with a press is the secondary click; elsewhere the line
      // above has already taken Ctrl as adding to the selection.
      if (press.ctrlKey) return
      select(clip)
      // Comes after `select`, because what moves along is worked out from the selection as it then
      // stands.
      startMoveDrag(clip, press)
    },
    pressTrimHandle(press: PointerEvent, clip: EditorClip, edge: 'start' | 'end'): void {
      comp.selectedClipId = clip.id
      begin(press, edge === 'start' ? 'trim-start' : 'trim-end', clip)
    },
    pressFadeHandle(press: PointerEvent, clip: EditorClip, edge: 'in' | 'out'): void {
      comp.selectedClipId = clip.id
      begin(press, edge === 'in' ? 'fade-in' : 'fade-out', clip)
    },
  }
}

const edgeOf = (clip: Pick<EditorClip, 'startMs' | 'durationMs'>, edge: TrimEdge) =>
  edge === 'start' ? clip.startMs : clipEndMs(clip)

const isFade = (kind: TimelineDrag['kind']) => kind === 'fade-in' || kind === 'fade-out'

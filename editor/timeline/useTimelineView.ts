import { computed, nextTick, onMounted, onScopeDispose, ref, watch, type ShallowRef } from 'vue'
import { ownerWindowOf } from '../model/ownerWindow'
import type { PlaybackClock } from '../model/playbackClock'
import type { CompositionStore } from '../model/store'
import {
  clampZoom,
  DEFAULT_ZOOM,
  fittingZoom,
  drawnStretch,
  HEAD_WIDTH,
  LANE_PAD,
  laneWidth,
  laneXOf,
  msAtLaneX,
  scrollAfterZoom,
  scrollToShow,
  zoomAfterWheel,
  type Stretch,
} from './geometry/scale'

/** Before the first measurement. */
const ASSUMED_WIDTH = 900
const ASSUMED_HEIGHT = 600
export interface TimelineElements {
  /** Scrolls both ways. */
  scroller: Readonly<ShallowRef<HTMLElement | null>>
  /** As wide as the lanes and as high as all rows. */
  surface: Readonly<ShallowRef<HTMLElement | null>>
}

/** Zoom and scrolling of one timeline, and what of it is in view. */
export function useTimelineView(
  comp: CompositionStore,
  playback: PlaybackClock,
  { scroller, surface }: TimelineElements,
) {
  const pxPerSec = ref(DEFAULT_ZOOM)
  const viewportWidth = ref(ASSUMED_WIDTH)
  const viewportHeight = ref(ASSUMED_HEIGHT)
  const scrollLeft = ref(0)
  const scrollTop = ref(0)
  /** The rows are drawn only now: to measure around them would lay them all out for nothing. */
  const isMeasured = ref(false)

  const ownerWindow = () => ownerWindowOf(scroller.value)
  const width = computed(() => laneWidth(comp.durationMs, pxPerSec.value, viewportWidth.value))

  /** The times and the heights to draw. */
  const drawnMs = computed<Stretch>(before => {
    const msPerPx = 1000 / pxPerSec.value
    const from = (scrollLeft.value - LANE_PAD) * msPerPx
    const view = { from, to: from + (viewportWidth.value - HEAD_WIDTH) * msPerPx }
    return drawnStretch(view, msPerPx, before)
  })
  const drawnY = computed<Stretch>(before =>
    drawnStretch({ from: scrollTop.value, to: scrollTop.value + viewportHeight.value }, 1, before),
  )

  function measure(): void {
    const { clientWidth, clientHeight } = scroller.value ?? {}
    if (clientWidth) viewportWidth.value = clientWidth
    if (clientHeight) viewportHeight.value = clientHeight
  }

  let scrollFrame: { view: Window; id: number } | null = null
  function copyScroll(): void {
    scrollFrame = null
    scrollLeft.value = scroller.value?.scrollLeft ?? 0
    scrollTop.value = scroller.value?.scrollTop ?? 0
    measure() // a panel that moved to another window may have changed its size unnoticed
  }
  function onScroll(): void {
    const view = ownerWindow()
    scrollFrame ??= { view, id: view.requestAnimationFrame(copyScroll) }
  }

  async function scrollTo(left: number): Promise<void> {
    scrollLeft.value = left // now, so that the next drawing already shows the right stretch
    await nextTick()
    if (scroller.value) scroller.value.scrollLeft = left
  }

  function setZoomKeepingPlayhead(wanted: number): void {
    const toZoom = clampZoom(wanted)
    const fromZoom = pxPerSec.value
    pxPerSec.value = toZoom
    if (!scroller.value || toZoom === fromZoom) return
    const left = scrollAfterZoom({
      playheadMs: playback.playheadMs.value,
      scrollLeft: scrollLeft.value,
      viewportWidth: viewportWidth.value,
      fromZoom,
      toZoom,
    })
    const furthest = HEAD_WIDTH + width.value - viewportWidth.value
    void scrollTo(Math.min(left, Math.max(0, furthest)))
  }

  function fitZoom(): void {
    const fitting = fittingZoom(comp.durationMs, viewportWidth.value)
    if (fitting === null) return
    pxPerSec.value = fitting
    void scrollTo(0)
  }

  function scrollClipIntoView(clipId: string): void {
    const clip = comp.clipById(clipId)
    if (!clip) return
    const left = scrollToShow(clip.startMs, pxPerSec.value, scrollLeft.value, viewportWidth.value)
    if (left !== scrollLeft.value) void scrollTo(left)
  }

  /** Ctrl with the wheel is also what a pinch on a trackpad sends. */
  function onWheel(event: WheelEvent): void {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    setZoomKeepingPlayhead(zoomAfterWheel(pxPerSec.value, event.deltaY))
  }

  onMounted(() => {
    const element = scroller.value
    if (!element) return
    measure()
    isMeasured.value = true
    element.addEventListener('scroll', onScroll, { passive: true })
    element.addEventListener('wheel', onWheel, { passive: false })
    const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(measure)
    sizes?.observe(element)
    stopWatching = () => {
      element.removeEventListener('scroll', onScroll)
      element.removeEventListener('wheel', onWheel)
      sizes?.disconnect()
    }
  })
  let stopWatching: (() => void) | undefined
  onScopeDispose(() => {
    stopWatching?.()
    scrollFrame?.view.cancelAnimationFrame(scrollFrame.id)
  })

  // The playhead moves by one style value, so that playing redraws nothing.
  watch(
    [playback.playheadMs, pxPerSec, surface],
    ([ms, zoom, element]) => element?.style.setProperty('--etl-ph-x', `${laneXOf(ms, zoom)}px`),
    { flush: 'post' },
  )

  return {
    scroller,
    surface,
    pxPerSec,
    viewportWidth,
    scrollLeft,
    isMeasured,
    laneWidth: width,
    drawnMs,
    drawnY,
    ownerWindow,
    measure,
    laneXOf: (ms: number) => laneXOf(ms, pxPerSec.value),
    msAtLaneX: (x: number) => msAtLaneX(x, pxPerSec.value),
    /** The lane x under a pointer. */
    laneXAt: (clientX: number) => clientX - (surface.value?.getBoundingClientRect().left ?? 0) - HEAD_WIDTH,
    setZoomKeepingPlayhead,
    fitZoom,
    scrollClipIntoView,
  }
}

export type TimelineView = ReturnType<typeof useTimelineView>

import { computed, nextTick, onMounted, onScopeDispose, ref, shallowRef, watch, type ShallowRef } from 'vue'
import { clamp } from '../model/numbers'
import { ownerWindowOf } from '../model/ownerWindow'
import type { PlaybackClock } from '../model/playbackClock'
import type { CompositionStore } from '../model/store'
import { noticeMotion } from './clip/detailQueue'
import type { RowPlace } from './geometry/rowLayout'
import {
  DEFAULT_ZOOM,
  fittingZoom,
  drawnStretch,
  HEAD_WIDTH,
  LANE_PAD,
  laneWidth,
  laneXOf,
  lowestZoom,
  MAX_ZOOM,
  RULER_HEIGHT,
  msAtLaneX,
  scrollAfterZoom,
  scrollToShow,
  SPAN_MS,
  zoomAfterWheel,
  type Stretch,
} from './geometry/scale'

/** Before the first measurement. */
const ASSUMED_WIDTH = 900
const ASSUMED_HEIGHT = 600
/** Zooming that pauses for so long is over. Both must have passed: on a busy machine one frame can take that long. */
const ZOOM_REST_MS = 150
const ZOOM_REST_FRAMES = 6
/** More would be hard to read; with less, the zoom of one turn of the wheel would halt on its way. */
const MOST_STRETCH = 3
const SPARE_WIDTH = 1.5
/** Scrolling further in a frame is fast. */
const FAST_SCROLL_PX = 30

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
  /** The zoom that the lanes are laid out for. While zooming goes on they are stretched instead. */
  const laidOutZoom = ref(DEFAULT_ZOOM)
  const isZooming = ref(false)
  const viewportWidth = ref(ASSUMED_WIDTH)
  const viewportHeight = ref(ASSUMED_HEIGHT)
  const scrollLeft = ref(0)
  const scrollTop = ref(0)
  /** The rows are drawn only now: to measure around them would lay them all out for nothing. */
  const isMeasured = ref(false)

  const ownerWindow = () => ownerWindowOf(scroller.value)
  const lowest = computed(() => lowestZoom(comp.durationMs, viewportWidth.value))
  const width = computed(() => laneWidth(comp.durationMs, pxPerSec.value, viewportWidth.value))
  /** While zooming goes on it reaches as far as is in view: a surface of another size is painted anew. */
  const surfaceWidth = computed<number>(before => {
    const whole = HEAD_WIDTH + width.value
    if (!isZooming.value || before === undefined) return whole
    return before >= scrollLeft.value + viewportWidth.value ? before : whole * SPARE_WIDTH
  })

  /** What to draw: the times, and the parts of the surface. */
  const drawnMs = sparing<Stretch>(before => {
    const msPerPx = 1000 / pxPerSec.value
    const from = (scrollLeft.value - LANE_PAD) * msPerPx
    const view = { from, to: from + (viewportWidth.value - HEAD_WIDTH) * msPerPx }
    // What zooming leaves out of view is cleared away at rest.
    return drawnStretch(view, msPerPx, before, isZooming.value ? Infinity : undefined)
  })
  const drawnX = sparing<Stretch>(before =>
    drawnStretch({ from: scrollLeft.value, to: scrollLeft.value + viewportWidth.value }, 1, before),
  )
  const drawnY = sparing<Stretch>(before =>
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
    const { scrollLeft: left = 0, scrollTop: top = 0 } = scroller.value ?? {}
    const distance = Math.max(Math.abs(left - scrollLeft.value), Math.abs(top - scrollTop.value))
    if (distance > FAST_SCROLL_PX) noticeMotion(ownerWindow())
    scrollLeft.value = left
    scrollTop.value = top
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
    const toZoom = clamp(wanted, lowest.value, MAX_ZOOM)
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

  let stopRest: (() => void) | undefined
  function layOutAtRest(): void {
    const view = ownerWindow()
    const startMs = performance.now()
    let frames = 0
    let frame = view.requestAnimationFrame(function wait() {
      frames++
      if (frames > ZOOM_REST_FRAMES && performance.now() - startMs > ZOOM_REST_MS) {
        laidOutZoom.value = pxPerSec.value
        isZooming.value = false
      } else frame = view.requestAnimationFrame(wait)
    })
    stopRest = () => view.cancelAnimationFrame(frame)
  }
  watch(
    pxPerSec,
    zoom => {
      noticeMotion(ownerWindow())
      stopRest?.()
      const stretch = zoom / laidOutZoom.value
      if (stretch > MOST_STRETCH || stretch < 1 / MOST_STRETCH) laidOutZoom.value = zoom
      isZooming.value = true
      layOutAtRest()
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => stopRest?.())

  function fitZoom(): void {
    const fitting = fittingZoom(comp.durationMs, viewportWidth.value)
    if (fitting === null) return
    pxPerSec.value = laidOutZoom.value = fitting
    stopRest?.()
    isZooming.value = false
    void scrollTo(0)
  }

  function scrollClipIntoView(clipId: string): void {
    const clip = comp.clipById(clipId)
    if (!clip) return
    const left = scrollToShow(clip.startMs, pxPerSec.value, scrollLeft.value, viewportWidth.value)
    if (left !== scrollLeft.value) void scrollTo(left)
  }

  function scrollRowIntoView(row: RowPlace | undefined): void {
    const element = scroller.value
    if (!row || !element) return
    const highest = row.top + row.height - element.clientHeight
    element.scrollTop = Math.max(highest, Math.min(element.scrollTop, row.top - RULER_HEIGHT))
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
    laidOutZoom,
    lowestZoom: lowest,
    viewportWidth,
    scrollLeft,
    isMeasured,
    laneWidth: width,
    /** Of what holds things placed in time. */
    spanWidth: computed(() => `${(SPAN_MS / 1000) * pxPerSec.value}px`),
    surfaceWidth,
    drawnMs,
    drawnX,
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
    scrollRowIntoView,
  }
}

export type TimelineView = ReturnType<typeof useTimelineView>

/**
 * As a computed value, but its readers hear only of its changes. Hundreds of clips depend on these values, and
 * each would ask in every frame whether they are still the same.
 */
function sparing<T>(compute: (before: T | undefined) => T): Readonly<ShallowRef<T>> {
  const source = computed(compute)
  const value = shallowRef(source.value)
  watch(source, now => (value.value = now))
  return value
}

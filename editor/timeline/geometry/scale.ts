/** Fixed measures of the timeline, in pixels. The style sheet has them as `--tv-timeline-…` and `--tv-lane-pad`. */
export const HEAD_WIDTH = 180
export const RULER_HEIGHT = 34
/** Lane x of time 0. */
export const LANE_PAD = 8
export const MIN_TILE_WIDTH = 14

/** Zoom, in pixels per second. */
export const DEFAULT_ZOOM = 60
export const MIN_ZOOM = 8
export const MAX_ZOOM = 1200

/** Room after the end of the composition. */
const LANE_TAIL = 160
const MIN_LANE_WIDTH = 240
/** Kept free to the right of a fitted composition. */
const FIT_MARGIN = 40
const WHEEL_ZOOM = 0.0015

export function laneXOf(ms: number, pxPerSec: number): number {
  return (ms / 1000) * pxPerSec + LANE_PAD
}

export function msAtLaneX(x: number, pxPerSec: number): number {
  return Math.max(0, ((x - LANE_PAD) / pxPerSec) * 1000)
}

export function laneWidth(durationMs: number, pxPerSec: number, viewportWidth: number): number {
  return Math.max(
    laneXOf(durationMs, pxPerSec) + LANE_TAIL,
    Math.max(MIN_LANE_WIDTH, viewportWidth - HEAD_WIDTH),
  )
}

/** The zoom slider runs from 0, the lowest zoom, to 100; equal steps multiply. */
export function zoomToSlider(pxPerSec: number, lowest = MIN_ZOOM): number {
  return (Math.log(pxPerSec / lowest) / Math.log(MAX_ZOOM / lowest)) * 100
}

export function sliderToZoom(position: number, lowest = MIN_ZOOM): number {
  return lowest * Math.exp((position / 100) * Math.log(MAX_ZOOM / lowest))
}

export function zoomAfterWheel(pxPerSec: number, deltaY: number): number {
  return pxPerSec * Math.exp(-deltaY * WHEEL_ZOOM)
}

/** The zoom that shows the whole composition, or null when there is nothing to fit or no room. */
export function fittingZoom(durationMs: number, viewportWidth: number): number | null {
  const available = viewportWidth - HEAD_WIDTH - FIT_MARGIN
  return available > 0 && durationMs > 0 ? Math.min(MAX_ZOOM, (available / durationMs) * 1000) : null
}

/** Long films can be zoomed out until all of them is in view. */
export function lowestZoom(durationMs: number, viewportWidth: number): number {
  return Math.min(MIN_ZOOM, fittingZoom(durationMs, viewportWidth) ?? MIN_ZOOM)
}

/**
 * Where to scroll after a change of zoom: a playhead in view stays where it is on the screen, one out of view
 * comes to the middle of the lanes.
 */
export function scrollAfterZoom(view: {
  playheadMs: number
  scrollLeft: number
  viewportWidth: number
  fromZoom: number
  toZoom: number
}): number {
  const { playheadMs, scrollLeft, viewportWidth, fromZoom, toZoom } = view
  const onScreen = HEAD_WIDTH + laneXOf(playheadMs, fromZoom) - scrollLeft
  const isInView = onScreen >= HEAD_WIDTH && onScreen <= viewportWidth
  const anchor = isInView ? onScreen : HEAD_WIDTH + (viewportWidth - HEAD_WIDTH) / 2
  return Math.max(0, HEAD_WIDTH + laneXOf(playheadMs, toZoom) - anchor)
}

/** Where to scroll so that a time can be seen; the same place when it is in view already. */
export function scrollToShow(
  ms: number,
  pxPerSec: number,
  scrollLeft: number,
  viewportWidth: number,
): number {
  const x = laneXOf(ms, pxPerSec)
  const isInView = x >= scrollLeft && x <= scrollLeft + viewportWidth - HEAD_WIDTH - 80
  return isInView ? scrollLeft : Math.max(0, x - 120)
}

// ---- Scrolling by itself while something is held near an edge ----

const EDGE_ZONE = 90
const SLOWEST = 60
const FASTEST = 2200

/** Pixels per second, negative to the left; 0 away from the edges. */
export function edgeScrollSpeed(clientX: number, left: number, right: number): number {
  const towardsLeft = Math.min(1, (left + EDGE_ZONE - clientX) / EDGE_ZONE)
  const towardsRight = Math.min(1, (clientX - (right - EDGE_ZONE)) / EDGE_ZONE)
  const intensity = Math.max(towardsLeft, towardsRight)
  if (intensity <= 0) return 0
  const speed = SLOWEST + (FASTEST - SLOWEST) * intensity ** 2
  return towardsLeft > towardsRight ? -speed : speed
}

// ---- Places in time ----

/** What is placed in time lies in containers this long, so that zooming only changes their width. */
export const SPAN_MS = 1_000_000

/** A time, or a length of time, as the part of such a container. */
export function timePercent(ms: number): string {
  return `${(ms / SPAN_MS) * 100}%`
}

// ---- What is worth drawing ----

export interface Stretch {
  from: number
  to: number
}

/** Drawn beyond each side of the view. */
const OVERSCAN = 960
/** Less than this left on a side, and the drawn stretch moves on. */
const LEAST_OVERSCAN = 160
const MOST_OVERSCAN = 2400

/**
 * The stretch of an axis to draw for a view of it. It stays the same while it serves, so that most scrolling
 * and zooming redraws nothing. `unit` is the length of a pixel on that axis, `most` how many may be drawn in vain.
 */
export function drawnStretch(
  view: Stretch,
  unit: number,
  before: Stretch | undefined,
  most = MOST_OVERSCAN,
): Stretch {
  if (before) {
    const left = (view.from - before.from) / unit
    const right = (before.to - view.to) / unit
    const serves = Math.min(left, right) >= LEAST_OVERSCAN && Math.max(left, right) <= most
    if (serves) return before
  }
  return { from: view.from - OVERSCAN * unit, to: view.to + OVERSCAN * unit }
}

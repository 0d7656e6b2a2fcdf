import { onScopeDispose, shallowRef, watch, type ShallowRef } from 'vue'
import { useTimeline } from '../useTimeline'

const PER_FRAME = 4
/** While the zoom still changes, only clips that are stretched by more than this are drawn anew. */
const MOST_STRETCH = 3
/** Both must have passed since the last change: on a busy machine a single frame can take that long. */
const REST_MS = 120
const REST_FRAMES = 6

interface Detail {
  isTooStretched(): boolean
  update(): void
}

const waiting = new Set<Detail>()
let zoomedAtMs = 0
let framesSinceZoom = 0
let isRunning = false

function nextFrame(view: Window): void {
  isRunning = true
  view.requestAnimationFrame(() => {
    framesSinceZoom++
    const isResting = framesSinceZoom > REST_FRAMES && performance.now() - zoomedAtMs > REST_MS
    const due = [...waiting].filter(detail => isResting || detail.isTooStretched())
    for (const detail of due.slice(0, PER_FRAME)) {
      waiting.delete(detail)
      detail.update()
    }
    if (waiting.size > 0) nextFrame(view)
    else isRunning = false
  })
}

/**
 * The zoom that a clip's pictures and waveform are drawn for. While the timeline zooms they are stretched;
 * then they are drawn anew, a few clips in each frame.
 */
export function useDetailZoom(): Readonly<ShallowRef<number>> {
  const { view } = useTimeline()
  const zoom = shallowRef(view.pxPerSec.value)
  const detail: Detail = {
    isTooStretched() {
      const stretch = view.pxPerSec.value / zoom.value
      return stretch > MOST_STRETCH || stretch < 1 / MOST_STRETCH
    },
    update: () => (zoom.value = view.pxPerSec.value),
  }
  watch(view.pxPerSec, () => {
    zoomedAtMs = performance.now()
    framesSinceZoom = 0
    waiting.add(detail)
    if (!isRunning) nextFrame(view.ownerWindow())
  })
  onScopeDispose(() => waiting.delete(detail))
  return zoom
}

import { onScopeDispose, watch, type ShallowRef } from 'vue'
import { SPAN_MS } from './geometry/scale'
import { useTimeline } from './useTimeline'

/** As long as the widest stretch, so that the time to hold the animation at is the stretch itself. */
const MOST = 10
const STRETCHING = { transform: ['scaleX(0)', `scaleX(${MOST})`] }

/**
 * Makes an element hold what is placed in time. It is laid out only once zooming rests, and stretched until then;
 * by an animation that is held still, since any other way has the browser paint or restyle the clips in every frame.
 */
export function useStretchedSpan(element: Readonly<ShallowRef<HTMLElement | null>>): void {
  const { view } = useTimeline()
  let held: Animation | undefined
  watch(
    element,
    target => {
      held?.cancel()
      held = target?.animate(STRETCHING, { duration: MOST, fill: 'both' })
      held?.pause()
    },
    { flush: 'post' },
  )
  watch(
    [element, view.laidOutZoom, view.pxPerSec] as const,
    ([target, laidOutZoom, pxPerSec]) => {
      if (!target || !held) return
      const width = `${(SPAN_MS / 1000) * laidOutZoom}px`
      if (target.style.width !== width) target.style.width = width
      held.currentTime = pxPerSec / laidOutZoom
    },
    { flush: 'post' },
  )
  onScopeDispose(() => held?.cancel())
}

import { onScopeDispose, watch, type ShallowRef } from 'vue'

/** As `--tv-ease`. */
const EASE_OUT = 'cubic-bezier(0.22, 0.61, 0.36, 1)'

/** To where the tile is seen while clips are being moved. */
const SHIFTED = 'translateX(var(--etl-shift))'

interface Gliding {
  startMs(): number
  pxPerSec(): number
  /** How long a change of the start takes to be shown; null shows it at once. */
  glideMs(): number | null
}

/**
 * Lets a tile glide to its new start from where it is seen. It is put there at once and only its picture moves:
 * a place that changes bit by bit has the browser paint the timeline in every frame.
 */
export function useGlide(
  element: Readonly<ShallowRef<HTMLElement | null>>,
  { startMs, pxPerSec, glideMs }: Gliding,
): void {
  let glide: Animation | undefined
  let fromPx = 0

  watch(
    startMs,
    (nowMs, beforeMs) => {
      const done = glide?.effect?.getComputedTiming().progress ?? 1
      const leftPx = fromPx * (1 - done)
      glide?.cancel()
      const duration = glideMs()
      if (!element.value || duration === null) return
      fromPx = leftPx + ((beforeMs - nowMs) / 1000) * pxPerSec()
      const way = { transform: [`translateX(calc(var(--etl-shift) + ${fromPx}px))`, SHIFTED] }
      glide = element.value.animate(way, { duration, easing: EASE_OUT })
    },
    { flush: 'post' },
  )
  onScopeDispose(() => glide?.cancel())
}

/*
 * Tracks a rectangle between the point where a press began and the point where the pointer is now.
 * Both are converted from window to content coordinates on arrival, and the normalised box and its
 * style are computed from them. A band is started, then stretched, then ended; boxesMeet compares
 * the result with other boxes.
 */
import { computed, ref } from 'vue'
import { clamp } from '../../model/numbers'

export interface Box {
  left: number
  top: number
  width: number
  height: number
}

interface Point {
  x: number
  y: number
}

/** A rectangle that the pointer draws over scrolling content. Its corners belong to the content and scroll with it. */
export function useRubberBand() {
  const selectionBox = ref({ active: false, startX: 0, startY: 0, endX: 0, endY: 0 })

  // The pointer may go up or left of its start, so the corners are sorted: from (60, 60) to (50,
  // 10) gives left 50, top 10, width 10 and height 50.
  const box = computed<Box>(() => {
    const { startX, startY, endX, endY } = selectionBox.value
    return {
      left: Math.min(startX, endX),
      top: Math.min(startY, endY),
      width: Math.abs(endX - startX),
      height: Math.abs(endY - startY),
    }
  })

  return {
    selectionBox,
    box,
    selectionBoxStyle: computed(() => {
      if (!selectionBox.value.active) return undefined
      const { left, top, width, height } = box.value
      return {
        position: 'absolute' as const,
        left: `${left}px`,
        top: `${top}px`,
        width: `${width}px`,
        height: `${height}px`,
        pointerEvents: 'none' as const,
      }
    }),
    startBand(press: MouseEvent, content: Element | null): void {
      const { x, y } = pointIn(press, content)
      // Both corners start at the same point, so no size is left over from the band before.
      selectionBox.value = { active: true, startX: x, startY: y, endX: x, endY: y }
    },
    stretchBand(move: MouseEvent, content: Element | null): void {
      const { x, y } = pointIn(move, content)
      Object.assign(selectionBox.value, { endX: x, endY: y })
    },
    endBand(): void {
      // The corners stay, so the box still describes the last band; its style turns undefined.
      selectionBox.value.active = false
    },
  }
}

/** Pixels from the corner of the content, what is scrolled away included. */
function pointIn({ clientX, clientY }: MouseEvent, content: Element | null): Point {
  if (!content) return { x: clientX, y: clientY }
  // Measured at each call, because scrolling or layout can move the content between two events. A
  // pointer at 300, with the content's left edge at 100 and 400 scrolled away, lies at 600 before
  // clamping.
  const { left, top } = content.getBoundingClientRect()
  // The limits are the visible width and the full scrolled height; a measure of zero counts as no
  // limit.
  const { scrollLeft, scrollTop, scrollHeight, clientWidth } = content
  // A band beyond the content would make the content grow.
  return {
    x: clamp(clientX - left + scrollLeft, 0, clientWidth || Infinity),
    y: clamp(clientY - top + scrollTop, 0, scrollHeight || Infinity),
  }
}

/** Touching edges count. */
export function boxesMeet(first: Box, second: Box): boolean {
  // Two boxes meet when they overlap on both axes. A tile from 0 to 50 meets a band that begins at
  // 50.
  return (
    first.left + first.width >= second.left &&
    first.left <= second.left + second.width &&
    first.top + first.height >= second.top &&
    first.top <= second.top + second.height
  )
}

import { computed, onScopeDispose, ref, watch, type Ref } from 'vue'
import type { Box } from '../selection/useRubberBand'

export interface TileMeasures {
  /** As many columns stand side by side as have room; Infinity makes rows of one. */
  leastWidthPx: number
  gapPx: number
  heightPx: (tileWidthPx: number) => number
}

/** Rows drawn above and below what is in sight. */
const spareRows = 2

/**
 * Draws only the rows of tiles that are in sight, so that a folder of thousands costs no more than a screenful.
 * Boxes are in the coordinates of the scrolling area's content.
 */
export function useTileGrid(
  area: Readonly<Ref<HTMLElement | null | undefined>>,
  grid: Readonly<Ref<HTMLElement | null>>,
  count: Readonly<Ref<number>>,
  { leastWidthPx, gapPx, heightPx }: TileMeasures,
) {
  /** Of the grid, and of the area that shows it. */
  const width = ref(0)
  const height = ref(0)
  const firstRow = ref(0)

  const columns = computed(() => Math.max(1, Math.floor((width.value + gapPx) / (leastWidthPx + gapPx))))
  const tile = computed(() => {
    const tileWidth = (width.value - gapPx * (columns.value - 1)) / columns.value
    return { width: tileWidth, height: heightPx(tileWidth) }
  })
  const rowStep = computed(() => tile.value.height + gapPx)

  /** How many tiles are drawn at a time. */
  const drawnCount = computed(
    () => (Math.ceil(height.value / rowStep.value) + 1 + 2 * spareRows) * columns.value,
  )

  /** Where the first tile lies in the area's content. */
  function origin() {
    const inner = grid.value?.getBoundingClientRect()
    const outer = area.value?.getBoundingClientRect()
    if (!area.value || !inner || !outer) return { left: 0, top: 0 }
    const { scrollLeft, scrollTop } = area.value
    return { left: inner.left - outer.left + scrollLeft, top: inner.top - outer.top + scrollTop }
  }

  function look() {
    if (!area.value || !grid.value) return
    width.value = grid.value.clientWidth
    height.value = area.value.clientHeight
    const above = area.value.scrollTop - origin().top
    firstRow.value = Math.max(0, Math.floor(above / rowStep.value) - spareRows)
  }

  const observer = new ResizeObserver(look)
  watch(
    [area, grid],
    (elements, _, onCleanup) => {
      for (const element of elements) if (element) observer.observe(element)
      const scroller = area.value
      scroller?.addEventListener('scroll', look, { passive: true })
      onCleanup(() => {
        observer.disconnect()
        scroller?.removeEventListener('scroll', look)
      })
      look()
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => observer.disconnect())

  function boxOf(index: number, from = origin()): Box {
    const { width: tileWidth, height: tileHeight } = tile.value
    return {
      left: from.left + (index % columns.value) * (tileWidth + gapPx),
      top: from.top + Math.floor(index / columns.value) * rowStep.value,
      width: tileWidth,
      height: tileHeight,
    }
  }

  return {
    columns,
    /** Where each tile lies, drawn or not. */
    boxes(): Box[] {
      const from = origin()
      return Array.from({ length: count.value }, (_, index) => boxOf(index, from))
    },
    /**
     * Those of all items that are drawn. Each slot names the element that draws an item: one that scrolls out of
     * sight leaves its own to one that comes in.
     */
    drawnOf<T>(items: readonly T[]): { item: T; slot: number }[] {
      const from = firstRow.value * columns.value
      const drawn = items.slice(from, from + drawnCount.value)
      return drawn.map((item, index) => ({ item, slot: (from + index) % drawnCount.value }))
    },
    style: computed(() => ({
      height: `${Math.max(0, Math.ceil(count.value / columns.value) * rowStep.value - gapPx)}px`,
      paddingTop: `${firstRow.value * rowStep.value}px`,
    })),

    /** Scrolls no further than needed. */
    reveal(index: number): void {
      if (!area.value) return
      const { top, height: tileHeight } = boxOf(index)
      const { scrollTop, clientHeight } = area.value
      if (top - gapPx < scrollTop) area.value.scrollTop = top - gapPx
      else if (top + tileHeight + gapPx > scrollTop + clientHeight)
        area.value.scrollTop = top + tileHeight + gapPx - clientHeight
    },
    /** Scrolls gently, so that the eye can follow. */
    centre(index: number): void {
      const { top, height: tileHeight } = boxOf(index)
      const middle = top + tileHeight / 2 - (area.value?.clientHeight ?? 0) / 2
      area.value?.scrollTo({ top: middle, behavior: 'smooth' })
    },
  }
}

import { computed, onScopeDispose, ref, watch, type Ref } from 'vue'

export interface Box {
  left: number
  top: number
  width: number
  height: number
}

/** As in the styles of the tiles: their least width, their gap, and their text below the picture. */
const leastWidthPx = 184
const gapPx = 20
const textPx = 45
/** Rows drawn above and below what is in sight. */
const spareRows = 2

/**
 * Draws only the rows of tiles that are in sight, so that a folder of hundreds costs no more than a screenful.
 * Boxes are in the coordinates of the scrolling area's content.
 */
export function useTileGrid(
  area: Readonly<Ref<HTMLElement | null>>,
  grid: Readonly<Ref<HTMLElement | null>>,
  count: Readonly<Ref<number>>,
) {
  /** Of the grid, and of the area that shows it. */
  const width = ref(0)
  const height = ref(0)
  const firstRow = ref(0)

  const columns = computed(() => Math.max(1, Math.floor((width.value + gapPx) / (leastWidthPx + gapPx))))
  const tile = computed(() => {
    const tileWidth = (width.value - gapPx * (columns.value - 1)) / columns.value
    return { width: tileWidth, height: (tileWidth * 9) / 16 + textPx }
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
    elements => {
      observer.disconnect()
      for (const element of elements) if (element) observer.observe(element)
      look()
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => observer.disconnect())

  function boxOf(index: number, from = origin()): Box {
    const { width: tileWidth, height } = tile.value
    return {
      left: from.left + (index % columns.value) * (tileWidth + gapPx),
      top: from.top + Math.floor(index / columns.value) * rowStep.value,
      width: tileWidth,
      height,
    }
  }

  return {
    columns,
    /** To be called when the area scrolls. */
    look,
    boxOf,
    /** The tiles to draw, from the first up to but not including the second. */
    drawn: computed(() => {
      const from = firstRow.value * columns.value
      return [from, from + drawnCount.value] as const
    }),
    /** Names the element that draws a tile. Tiles that scroll out of sight leave theirs to those that come in. */
    slotOf: (index: number) => index % drawnCount.value,
    style: computed(() => ({
      height: `${Math.ceil(count.value / columns.value) * rowStep.value - gapPx}px`,
      paddingTop: `${firstRow.value * rowStep.value}px`,
    })),

    /** Indexes of the tiles that a rectangle touches. */
    touchedBy({ left, top, width: across, height: down }: Box): number[] {
      const from = origin()
      return Array.from({ length: count.value }, (_, index) => index).filter(index => {
        const box = boxOf(index, from)
        return (
          box.left < left + across &&
          box.left + box.width > left &&
          box.top < top + down &&
          box.top + box.height > top
        )
      })
    },

    /** Scrolls no further than needed. */
    reveal(index: number): void {
      if (!area.value) return
      const { top, height } = boxOf(index)
      const { scrollTop, clientHeight } = area.value
      if (top - gapPx < scrollTop) area.value.scrollTop = top - gapPx
      else if (top + height + gapPx > scrollTop + clientHeight)
        area.value.scrollTop = top + height + gapPx - clientHeight
    },
  }
}

import { computed, onScopeDispose, ref, type Ref } from 'vue'
import { clamp } from '../model/numbers'
import type { Box } from './useTileGrid'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

interface Point {
  x: number
  y: number
}

interface Band {
  from: Point
  to: Point
  isAdditive: boolean
  /** What was selected before and stays so. */
  baseKeys: string[]
}

/** Smaller movements are the tremble of a click. */
const smallestBandPx = 3

/** A rectangle drawn over the scrolling area selects the tiles that it touches. It scrolls with them. */
export function useBandSelect(
  library: ProjectLibrary,
  area: Readonly<Ref<HTMLElement | null>>,
  keysIn: (rectangle: Box) => string[],
  view: Window = window,
) {
  const band = ref<Band | null>(null)
  let swallowsClick = false

  const style = computed(() => {
    if (!band.value) return null
    const { left, top, width, height } = rectangleOf(band.value)
    return { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` }
  })

  function pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left = 0, top = 0 } = area.value?.getBoundingClientRect() ?? {}
    const { scrollLeft = 0, scrollTop = 0, scrollHeight = 0, clientWidth = 0 } = area.value ?? {}
    // A band beyond the content would make the content grow.
    return {
      x: clamp(clientX - left + scrollLeft, 0, clientWidth),
      y: clamp(clientY - top + scrollTop, 0, scrollHeight),
    }
  }

  function start(event: MouseEvent) {
    if (event.button !== 0 || event.offsetX >= (area.value?.clientWidth ?? 0)) return // the scroll bar
    const from = pointOf(event)
    const isAdditive = event.ctrlKey || event.metaKey || event.shiftKey
    band.value = { from, to: from, isAdditive, baseKeys: isAdditive ? [...library.selection.value] : [] }
    swallowsClick = false
    view.addEventListener('mousemove', update)
    view.addEventListener('mouseup', finish)
  }

  function update(event: MouseEvent) {
    if (!band.value) return
    band.value = { ...band.value, to: pointOf(event) }
    library.selectKeys([...band.value.baseKeys, ...keysIn(rectangleOf(band.value))])
  }

  function finish() {
    stop()
    if (!band.value) return
    const { width, height } = rectangleOf(band.value)
    const wasDrawn = width > smallestBandPx || height > smallestBandPx
    swallowsClick = wasDrawn
    if (!wasDrawn && !band.value.isAdditive) library.clearSelection()
    band.value = null
  }

  /** A click on the empty area, which also ends every band. */
  function click() {
    if (!swallowsClick) library.clearSelection()
    swallowsClick = false
  }

  function stop() {
    view.removeEventListener('mousemove', update)
    view.removeEventListener('mouseup', finish)
  }
  onScopeDispose(stop)

  return { style, start, click }
}

function rectangleOf({ from, to }: Band): Box {
  return {
    left: Math.min(from.x, to.x),
    top: Math.min(from.y, to.y),
    width: Math.abs(from.x - to.x),
    height: Math.abs(from.y - to.y),
  }
}

import { onScopeDispose, type Ref } from 'vue'
import { useRubberBand, type Box } from '../files/selection/useRubberBand'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

/** Smaller movements are the tremble of a click. */
const smallestBandPx = 3

/** A rectangle drawn over the scrolling area selects the tiles that it touches. */
export function useBandSelect(
  library: ProjectLibrary,
  area: Readonly<Ref<HTMLElement | null>>,
  keysIn: (rectangle: Box) => string[],
  view: Window = window,
) {
  const { selectionBox, selectionBoxStyle, box, startBand, stretchBand, endBand } = useRubberBand()
  let isAdditive = false
  /** What was selected before and stays so. */
  let baseKeys: string[] = []
  let swallowsClick = false

  function start(event: MouseEvent) {
    if (event.button !== 0 || event.offsetX >= (area.value?.clientWidth ?? 0)) return // the scroll bar
    isAdditive = event.ctrlKey || event.metaKey || event.shiftKey
    baseKeys = isAdditive ? [...library.selection.value] : []
    swallowsClick = false
    startBand(event, area.value)
    view.addEventListener('mousemove', update)
    view.addEventListener('mouseup', finish)
  }

  function update(event: MouseEvent) {
    stretchBand(event, area.value)
    library.selectKeys([...baseKeys, ...keysIn(box.value)])
  }

  function finish() {
    stop()
    if (!selectionBox.value.active) return
    const { width, height } = box.value
    const wasDrawn = width > smallestBandPx || height > smallestBandPx
    swallowsClick = wasDrawn
    if (!wasDrawn && !isAdditive) library.clearSelection()
    endBand()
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

  return { style: selectionBoxStyle, start, click }
}

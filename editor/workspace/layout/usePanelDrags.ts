/*
 * Turns pointer drags and arrow keys into changes of the shared reactive layout. Pointer drags go
 * through hold(), which marks what is held and passes the moves on; each move works from what was
 * measured at the press, not from the move before. Keys take a fixed step and end in the same
 * sizing and moving functions, so both ways obey the same limits.
 */
import { ref } from 'vue'
import { clamp } from '../../model/numbers'
import { useDrag } from '../../panels/editing/useDrag'
import { BODY_MARGIN, columnWidth, topHeight, widestColumn, type Side } from './arrangement'
import type { LayoutState } from './useWorkspaceLayout'
import type { PanelName } from './workspaceLayout'

const STEP = 16
const ARROWS: Record<string, readonly [number, number]> = {
  ArrowLeft: [-STEP, 0],
  ArrowRight: [STEP, 0],
  ArrowUp: [0, -STEP],
  ArrowDown: [0, STEP],
}

/** How far an arrow key moves something; null for other keys. */
function arrowStep(press: KeyboardEvent): readonly [number, number] | null {
  const step = ARROWS[press.key]
  if (!step) return null
  press.preventDefault()
  press.stopPropagation() // the arrows also step the playhead
  return step
}

/** Sizes the columns and rows, and moves and sizes floating panels, by pointer and by arrow key. */
export function usePanelDrags({ layout, body, topRow }: LayoutState) {
  const follow = useDrag(() => window)
  /** What is being dragged: a gutter, or a panel that floats. */
  const held = ref<Side | 'row' | PanelName>()

  function hold(
    press: PointerEvent,
    what: Side | 'row' | PanelName,
    move: (event: PointerEvent) => void,
    drop?: () => void,
  ) {
    if (press.button !== 0) return
    press.preventDefault()
    held.value = what
    follow({
      move,
      // Cleared before drop runs, so drop already finds nothing held.
      release() {
        held.value = undefined
        drop?.()
      },
    })
  }

  const sizeColumn = (side: Side, width: number, rowWidth: number) => {
    layout[side === 'left' ? 'leftW' : 'rightW'] = columnWidth(width, widestColumn(layout, side, rowWidth))
  }

  function dragColumnGutter(side: Side, press: PointerEvent): void {
    const row = topRow.value?.getBoundingClientRect()
    if (!row) return
    // The left column is measured from the row's left edge and the right one from its right edge.
    hold(press, side, ({ clientX }) =>
      sizeColumn(side, side === 'left' ? clientX - row.left : row.right - clientX, row.width),
    )
  }

  function nudgeColumnGutter(side: Side, press: KeyboardEvent): void {
    // Up and down give a dx of 0: the key is used up, but no width changes. The right column grows
    // when its gutter goes left, hence the minus below.
    const [dx] = arrowStep(press) ?? [0]
    const width = side === 'left' ? layout.leftW + dx : layout.rightW - dx
    if (dx && topRow.value) sizeColumn(side, width, topRow.value.clientWidth)
  }

  const sizeRow = (wanted: number, height: number) => {
    layout.topFraction = topHeight(wanted, height) / height
  }

  function dragRowGutter(press: PointerEvent): void {
    const box = body.value?.getBoundingClientRect()
    if (!box) return
    hold(press, 'row', ({ clientY }) =>
      sizeRow(clientY - box.top - BODY_MARGIN, box.height - 2 * BODY_MARGIN),
    )
  }

  function nudgeRowGutter(press: KeyboardEvent): void {
    const [, dy] = arrowStep(press) ?? [0, 0]
    if (!dy || !body.value) return
    const height = body.value.clientHeight - 2 * BODY_MARGIN
    // Starts from the height that is shown, not from the bare fraction. At a height of 640, a
    // fraction of 0.85 asks for 544 but shows 482; one step up then gives 466, where 544 - 16
    // would still end at 482 and the key would seem dead.
    sizeRow(topHeight(layout.topFraction * height, height) + dy, height)
  }

  function moveTo(panel: PanelName, x: number, y: number): void {
    const { innerWidth, innerHeight } = window
    // In a window of 1280 by 720, x stays within 0 to 1200 and y within 48 to 660. The inner max
    // keeps the upper limit from falling below the lower one in a tiny window.
    layout.panels[panel].x = clamp(x, 0, Math.max(0, innerWidth - 80))
    layout.panels[panel].y = clamp(y, 48, Math.max(48, innerHeight - 60))
  }

  function sizeTo(panel: PanelName, w: number, h: number): void {
    layout.panels[panel].w = Math.max(260, w)
    layout.panels[panel].h = Math.max(180, h)
  }

  /** `drop` hears of the release. */
  function dragFloatingPanel(panel: PanelName, press: PointerEvent, drop: () => void): void {
    const { x, y, pipped } = layout.panels[panel]
    if (pipped) return
    // The point at which the panel was taken stays under the pointer: pressed at 1000 with x at
    // 940, it keeps 60, so a pointer at 800 puts x at 740.
    const [dx, dy] = [press.clientX - x, press.clientY - y]
    hold(press, panel, ({ clientX, clientY }) => moveTo(panel, clientX - dx, clientY - dy), drop)
  }

  function resizeFloatingPanel(panel: PanelName, press: PointerEvent): void {
    const { w, h } = layout.panels[panel]
    const { clientX, clientY } = press
    hold(press, panel, event => sizeTo(panel, w + event.clientX - clientX, h + event.clientY - clientY))
  }

  /** The arrows size the panel; with Shift they move it. */
  function nudgeFloatingPanel(panel: PanelName, press: KeyboardEvent): void {
    const step = arrowStep(press)
    if (!step) return
    const { x, y, w, h } = layout.panels[panel]
    if (press.shiftKey) moveTo(panel, x + step[0], y + step[1])
    else sizeTo(panel, w + step[0], h + step[1])
  }

  return {
    held,
    dragColumnGutter,
    nudgeColumnGutter,
    dragRowGutter,
    nudgeRowGutter,
    dragFloatingPanel,
    resizeFloatingPanel,
    nudgeFloatingPanel,
  }
}

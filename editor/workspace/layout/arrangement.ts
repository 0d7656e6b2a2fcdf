import { clamp } from '../../model/numbers'
import { MIDDLE_MIN, PANELS, SIDE_MIN, type LiveLayout, type PanelName } from './workspaceLayout'

const GUTTER = 8
/** Free on each side of the body. */
export const BODY_MARGIN = 8
const TOP_MIN = 220
const BOTTOM_MIN = 150

type TopPanel = Exclude<PanelName, 'timeline'>
export const TOP_PANELS: readonly TopPanel[] = ['library', 'preview', 'inspector']
export type Side = 'left' | 'right'

const isDocked = ({ panels }: LiveLayout, panel: PanelName) =>
  !panels[panel].floating && !panels[panel].pipped

interface Arrangement {
  docked: Record<PanelName, boolean>
  /** The docked top panel that takes the width which the others leave. */
  flexible: TopPanel | undefined
  /** The docked top panels that a gutter follows, and the column which it sizes. */
  gutters: Partial<Record<TopPanel, Side>>
  /** No top panel is left in this window. */
  topIsAway: boolean
}

export function arrange(layout: LiveLayout): Arrangement {
  const row = TOP_PANELS.filter(panel => isDocked(layout, panel))
  const flexible = row.includes('preview') ? 'preview' : row[0]
  const gutters: Arrangement['gutters'] = {}
  for (const [index, panel] of row.slice(0, -1).entries()) {
    const sized = panel === flexible ? row[index + 1] : panel
    gutters[panel] = sized === 'library' ? 'left' : 'right'
  }
  return {
    docked: Object.fromEntries(
      PANELS.map(panel => [panel, isDocked(layout, panel)]),
    ) as Arrangement['docked'],
    flexible,
    gutters,
    topIsAway: TOP_PANELS.every(panel => layout.panels[panel].pipped),
  }
}

const gutterWidth = ({ gutters }: Arrangement) => Object.keys(gutters).length * GUTTER

/** Takes from both sides what the column between them lacks. */
export function fitColumns(layout: LiveLayout, rowWidth: number): Pick<LiveLayout, 'leftW' | 'rightW'> {
  const { leftW, rightW } = layout
  const excess = leftW + rightW - (rowWidth - gutterWidth(arrange(layout)) - MIDDLE_MIN)
  if (excess <= 0) return { leftW, rightW }
  return {
    leftW: Math.max(SIDE_MIN, leftW - Math.floor(excess / 2)),
    rightW: Math.max(SIDE_MIN, rightW - Math.ceil(excess / 2)),
  }
}

export function widestColumn(layout: LiveLayout, side: Side, rowWidth: number): number {
  const now = arrange(layout)
  const across = side === 'left' ? 'inspector' : 'library'
  const isThere = now.docked[across] && now.flexible !== across
  const other = isThere ? layout[side === 'left' ? 'rightW' : 'leftW'] : 0
  return Math.max(SIDE_MIN, rowWidth - gutterWidth(now) - MIDDLE_MIN - other)
}

export const columnWidth = (width: number, widest: number) => Math.round(clamp(width, SIDE_MIN, widest))

/** A height of the top row that leaves the timeline its own; both rows share `height`. */
export function topHeight(wanted: number, height: number): number {
  return clamp(wanted, TOP_MIN, Math.max(TOP_MIN, height - GUTTER - BOTTOM_MIN))
}

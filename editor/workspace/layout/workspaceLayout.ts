import { clamp } from '../../model/numbers'
import { currentEditorShell } from '../../services/editorShell'
import { storedJson } from '../../services/storage'

/** The order in which panels are listed, and that of the top row. */
export const PANELS = ['library', 'preview', 'inspector', 'timeline'] as const
export type PanelName = (typeof PANELS)[number]

export interface Frame {
  x: number
  y: number
  w: number
  h: number
}

export interface PanelPlacement extends Frame {
  /** Lies over the others inside the page. */
  floating: boolean
  /** Has a window of its own. */
  pipped: boolean
  /** Place on the screen and outer size of that window. */
  win?: Frame
}

interface Columns {
  leftW: number
  rightW: number
  /** Height of the top row as a part of the height for both rows. */
  topFraction: number
}

export interface LiveLayout extends Columns {
  panels: Record<PanelName, PanelPlacement>
}

/** A layout as it is kept. A panel that is absent stays where it is. */
export interface WorkspaceLayout extends Columns {
  panels: Partial<Record<PanelName, PanelPlacement>>
}

export const SIDE_MIN = 220
export const MIDDLE_MIN = 340

const DEFAULTS: Columns = { leftW: 300, rightW: 320, topFraction: 0.5 }

export function defaultLayout(): LiveLayout {
  const docked = { floating: false, pipped: false }
  return {
    ...DEFAULTS,
    panels: {
      library: { ...docked, x: 60, y: 96, w: 320, h: 520 },
      preview: { ...docked, x: 420, y: 96, w: 720, h: 480 },
      inspector: { ...docked, x: 1140, y: 96, w: 340, h: 520 },
      timeline: { ...docked, x: 160, y: 520, w: 1080, h: 300 },
    },
  }
}

/** Names the arrangement of monitors, since each has a layout of its own. */
export function currentDisplaySignature(): string {
  const fromShell = currentEditorShell()?.displaySignature?.()
  if (fromShell) return fromShell
  const { screen, devicePixelRatio } = globalThis
  if (!screen) return 'unknown'
  return `${screen.width}x${screen.height}@${Math.round((devicePixelRatio || 1) * 100) / 100}`
}

const keyOf = (signature: string) => `tovu-mallo-workspace:${signature}`

export function loadWorkspaceLayout(signature = currentDisplaySignature()): WorkspaceLayout | null {
  return readLayout(storedJson(currentEditorShell()?.storage, keyOf(signature)))
}

export function saveWorkspaceLayout(layout: WorkspaceLayout, signature = currentDisplaySignature()): void {
  try {
    currentEditorShell()?.storage?.set(keyOf(signature), JSON.stringify(layout))
  } catch {
    // a layout that can't be kept still holds for this page
  }
}

type Fields = Record<string, unknown>
const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null
const finite = (value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise

function readLayout(stored: unknown): WorkspaceLayout | null {
  if (stored === null) return null
  const { leftW, rightW, topFraction, panels } = Object(stored) as Fields
  const layout: WorkspaceLayout = {
    leftW: finite(leftW, DEFAULTS.leftW),
    rightW: finite(rightW, DEFAULTS.rightW),
    topFraction: finite(topFraction, DEFAULTS.topFraction),
    panels: {},
  }
  for (const panel of PANELS) {
    const entry = isRecord(panels) ? panels[panel] : undefined
    if (!isRecord(entry)) continue
    const { floating, pipped, win } = entry
    layout.panels[panel] = { floating: !!floating, pipped: !!pipped, ...readFrame(entry, 0) }
    const window = isRecord(win) ? readFrame(win, NaN) : null
    const isUsable =
      window && Object.values(window).every(Number.isFinite) && window.w >= 80 && window.h >= 60
    if (isUsable) layout.panels[panel].win = window
  }
  return layout
}

const readFrame = ({ x, y, w, h }: Fields, otherwise: number): Frame => ({
  x: finite(x, otherwise),
  y: finite(y, otherwise),
  w: finite(w, otherwise),
  h: finite(h, otherwise),
})

interface Viewport {
  width: number
  height: number
}

/** Brings a layout from another window size into this one; `margin` px of each floating panel stay in reach. */
export function clampWorkspaceLayout(
  layout: WorkspaceLayout,
  { width, height }: Viewport,
  { sideMinW, midMinW } = { sideMinW: SIDE_MIN, midMinW: MIDDLE_MIN },
  margin = 72,
): WorkspaceLayout {
  const side = (value: number) =>
    clamp(Math.round(value), sideMinW, Math.max(sideMinW, Math.floor((width - midMinW) / 2)))
  const panels: WorkspaceLayout['panels'] = {}
  for (const panel of PANELS) {
    const placement = layout.panels[panel]
    if (!placement) continue
    const w = clamp(Math.round(placement.w), 200, Math.max(200, width))
    const h = clamp(Math.round(placement.h), 140, Math.max(140, height))
    const x = clamp(Math.round(placement.x), margin - w, Math.max(0, width - margin))
    const y = clamp(Math.round(placement.y), 0, Math.max(0, height - margin))
    panels[panel] = { ...placement, x, y, w, h }
  }
  return {
    leftW: side(layout.leftW),
    rightW: side(layout.rightW),
    topFraction: clamp(layout.topFraction, 0.15, 0.85),
    panels,
  }
}

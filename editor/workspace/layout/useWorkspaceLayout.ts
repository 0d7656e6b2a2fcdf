/*
 * Holds the live state of the panels and ties it to the layout stored for the present monitors.
 * createLayoutState() makes the reactive layout that dragging and detaching change;
 * useSavedLayout() watches it, saves it after a pause, and restores it on opening or when the
 * monitors change. Panel windows are reached only through the PanelWindows interface. The order of
 * saving and reattaching matters throughout, because reattaching clears the very flags that tell
 * which panels had windows.
 */
import { nextTick, reactive, ref, watch, type Ref } from 'vue'
import { currentEditorShell } from '../../services/editorShell'
import { BODY_MARGIN, fitColumns } from './arrangement'
import {
  clampWorkspaceLayout,
  currentDisplaySignature,
  defaultLayout,
  loadWorkspaceLayout,
  PANELS,
  saveWorkspaceLayout,
  type Frame,
  type PanelName,
  type WorkspaceLayout,
} from './workspaceLayout'

const SAVE_AFTER_MS = 400

/** Saves the layout that a closed editor left behind, before the next one reads it. */
let saveLeftLayout = () => {}

interface Elements {
  body: Ref<HTMLElement | null>
  topRow: Ref<HTMLElement | null>
}

export interface PanelWindows {
  detachPanel(panel: PanelName, place?: Frame): Promise<boolean>
  reattachPanel(panel: PanelName): void
  reattachAllPanels(): void
  windowOf(panel: PanelName): Window | undefined
}

export const frameOf = ({ screenX, screenY, outerWidth, outerHeight }: Window): Frame => ({
  x: Math.round(screenX),
  y: Math.round(screenY),
  w: Math.round(outerWidth),
  h: Math.round(outerHeight),
})

export type LayoutState = ReturnType<typeof createLayoutState>

/** Where the panels are now. */
export function createLayoutState({ body, topRow }: Elements) {
  const layout = reactive(defaultLayout())
  const bodyHeight = ref(640)

  function fitWorkspaceColumns(): void {
    if (!body.value?.clientHeight) return // the editor is hidden
    bodyHeight.value = body.value.clientHeight - 2 * BODY_MARGIN
    const width = topRow.value?.clientWidth ?? 0
    // A width of 0 tells nothing about the columns, so they keep their sizes.
    if (width > 0) Object.assign(layout, fitColumns(layout, width))
  }

  return { layout, bodyHeight, body, topRow, fitWorkspaceColumns }
}

/** Brings back the layout that was last used with these monitors, and keeps it up to date. */
export function useSavedLayout({ layout, body, fitWorkspaceColumns }: LayoutState, windows: PanelWindows) {
  // The monitors that the live layout belongs to; flush() saves under this name even when others
  // are connected by now.
  let signature = currentDisplaySignature()
  let saving: ReturnType<typeof setTimeout> | undefined
  let sizes: ResizeObserver | undefined
  // Once set, flush() saves nothing more, so panels that come home while the page goes away don't
  // overwrite what leave() stored.
  let isLeaving = false
  let stopHearing: (() => void) | undefined
  /** Counts the layouts that were applied; an older one opens no further windows. */
  let applied = 0

  function captureWorkspaceLayout(): WorkspaceLayout {
    const { panels, ...columns } = layout
    const captured: WorkspaceLayout = { ...columns, panels: {} }
    for (const panel of PANELS) {
      const view = windows.windowOf(panel)
      // A window that is open knows its place best; otherwise the last known place is kept.
      const win = view && !view.closed ? frameOf(view) : panels[panel].win
      captured.panels[panel] = { ...panels[panel], win }
    }
    return captured
  }

  function flush(): void {
    clearTimeout(saving)
    if (!isLeaving) saveWorkspaceLayout(captureWorkspaceLayout(), signature)
  }
  /** The window closes: the next start finds its panels as they are now. */
  function leave(): void {
    flush()
    isLeaving = true
  }
  function leavePage(): void {
    leave()
    windows.reattachAllPanels()
  }
  function saveSoon(): void {
    clearTimeout(saving)
    saving = setTimeout(flush, SAVE_AFTER_MS)
  }
  watch(layout, saveSoon)

  async function applyWorkspaceLayout(stored: WorkspaceLayout): Promise<void> {
    // A later call, or close(), raises the count, and this run then stops at its next check.
    const turn = ++applied
    const { panels, ...columns } = clampWorkspaceLayout(stored, {
      width: window.innerWidth,
      height: window.innerHeight,
    })
    Object.assign(layout, columns)
    const canDetach = !!currentEditorShell()?.capabilities.detachPanels
    const returning: [PanelName, Frame][] = []
    for (const panel of PANELS) {
      const placement = panels[panel]
      if (!placement) continue
      // Brings the element home first, since detachPanel() looks for it inside the editor's body.
      windows.reattachPanel(panel)
      const reopens = placement.pipped && canDetach && placement.win
      if (reopens) returning.push([panel, reopens])
      // A panel that had a window but can't get it back floats instead of docking.
      const floating = !reopens && (placement.floating || placement.pipped)
      layout.panels[panel] = { ...placement, pipped: false, floating }
    }
    // The new placements have to be rendered before the panels are looked up and moved out.
    await nextTick()
    for (const [panel, place] of returning) {
      // Checked before each window, as the wait for the one before leaves time for another layout
      // to be applied.
      if (turn !== applied) return
      if (!(await windows.detachPanel(panel, place))) layout.panels[panel].floating = true
    }
    if (returning.length > 0) fitWorkspaceColumns()
  }

  /** Monitors come and go; the page hears of it by a change of its size. */
  function followDisplays(): void {
    const current = currentDisplaySignature()
    if (current === signature) return
    // Has to run before the signature changes, or the old monitors' layout would be stored under
    // the new ones' name.
    flush()
    signature = current
    restore()
  }

  function restore(): void {
    const stored = loadWorkspaceLayout(signature)
    // Monitors without a stored layout take over the present one.
    if (stored) void applyWorkspaceLayout(stored)
  }

  return {
    captureWorkspaceLayout,
    applyWorkspaceLayout,
    open(): void {
      // Comes before restore(), which would otherwise read windows that the last editor has
      // already closed.
      saveLeftLayout()
      restore()
      fitWorkspaceColumns()
      sizes = new ResizeObserver(fitWorkspaceColumns)
      if (body.value) sizes.observe(body.value)
      window.addEventListener('resize', followDisplays)
      window.addEventListener('pagehide', leavePage)
      stopHearing = currentEditorShell()?.lifecycle?.onCloseRequested(leave)
    },
    close(): void {
      sizes?.disconnect()
      window.removeEventListener('resize', followDisplays)
      window.removeEventListener('pagehide', leavePage)
      stopHearing?.()
      applied++
      // Still records the panels as detached; the layout with all of them at home follows below.
      flush()
      if (!PANELS.some(panel => layout.panels[panel].pipped)) return
      // The next project opens in one window; leaving the program now keeps the panels where they are.
      windows.reattachAllPanels()
      // Stores the one-window layout after 400 ms. If the page is gone by then, the save from
      // above stands; if another editor opens sooner, it calls saveLeftLayout() and gets the same
      // result at once.
      saveSoon()
      saveLeftLayout = () => {
        // Resets itself first, so a left layout is written by one later opening and not by each.
        saveLeftLayout = () => {}
        flush()
      }
    },
  }
}

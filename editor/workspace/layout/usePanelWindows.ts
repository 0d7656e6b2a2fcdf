import { nextTick, shallowReactive } from 'vue'
import { dropBrowserHabits } from '../../services/browserHabits'
import { currentEditorShell } from '../../services/editorShell'
import { keepFocusPlace } from '../../services/focusPlace'
import { copyPageIcon, copyPageStyles, mirrorPageStyles } from '../../services/pageStyles'
import { pictureInPicture } from '../../services/pictureInPicture'
import { moveFrame } from './movedFrame'
import { frameOf, type LayoutState, type PanelWindows } from './useWorkspaceLayout'
import { PANELS, type Frame, type PanelName } from './workspaceLayout'

const MIN_WIDTH = 380
const MIN_HEIGHT = 260

interface OpenWindow {
  view: Window
  isPictureInPicture: boolean
}

interface DetachedPanel extends OpenWindow {
  frame: HTMLElement
  home: Node
}

interface Options {
  titleOf(panel: PanelName): string
  /** Told of every key that is pressed in a panel's window. */
  onKeydown(press: KeyboardEvent): void
}

/**
 * Panels in windows of their own. Only the elements move there: their code goes on in the editor's page, which has
 * the bridge to the shell.
 */
export function usePanelWindows(state: LayoutState, { titleOf, onKeydown }: Options) {
  const { layout, body, fitWorkspaceColumns } = state
  const detached = shallowReactive(new Map<PanelName, DetachedPanel>())
  let stopStyleMirror: (() => void) | undefined

  async function openPanelWindow(width: number, height: number, place?: Frame): Promise<OpenWindow | null> {
    const small = pictureInPicture()
    const isTaken = [...detached.values()].some(({ isPictureInPicture }) => isPictureInPicture)
    const hasOwnWindows = currentEditorShell()?.capabilities.detachPanels
    if (small && !isTaken && !place && !hasOwnWindows) {
      try {
        const view = await small.requestWindow({ width, height })
        return { view, isPictureInPicture: true }
      } catch {
        // refused: an ordinary small window will do
      }
    }
    const at = place ? `,left=${Math.round(place.x)},top=${Math.round(place.y)}` : ''
    const view = window.open('', '', `popup=yes,width=${width},height=${height}${at}`)
    return view && { view, isPictureInPicture: false }
  }

  /** Answers whether the panel has a window now. */
  async function detachPanel(panel: PanelName, place?: Frame): Promise<boolean> {
    const frame = body.value?.querySelector<HTMLElement>(`[data-testid="ave-panel-${panel}"]`)
    if (!frame?.parentNode) return false
    const size = place ?? { w: frame.offsetWidth, h: frame.offsetHeight }
    const width = Math.max(MIN_WIDTH, Math.round(size.w))
    const height = Math.max(MIN_HEIGHT, Math.round(size.h))
    const opened = await openPanelWindow(width, height, place)
    if (!opened) return false
    const { view } = opened
    const home = frame.parentNode
    if (!home?.isConnected) {
      view.close() // the editor closed meanwhile
      return false
    }
    try {
      prepare(panel, view)
      if (place) view.resizeTo(width, height) // kept was the outer size; the window was opened by its inner one
      moveFrame(frame, () => view.document.body.append(frame))
      detached.set(panel, { ...opened, frame, home })
      layout.panels[panel].pipped = true
      stopStyleMirror ??= mirrorPageStyles(() => [...detached.values()].map(other => other.view))
      return true
    } catch {
      detached.delete(panel)
      layout.panels[panel].pipped = false
      if (frame.parentNode !== home) home.appendChild(frame)
      view.close()
      return false
    }
  }

  function prepare(panel: PanelName, view: Window): void {
    copyPageStyles(view)
    copyPageIcon(view)
    view.document.title = `${titleOf(panel)} — Video editor`
    view.document.documentElement.lang = document.documentElement.lang
    const isLight = !!body.value?.closest('.v-theme--light')
    view.document.body.className = `ave-pip-body ${isLight ? 'v-theme--light' : 'v-theme--dark'}`
    view.addEventListener('pagehide', () => {
      if (detached.get(panel)?.view === view) reattachPanel(panel)
    })
    view.addEventListener('keydown', onKeydown)
    keepFocusPlace(view.document)
    dropBrowserHabits(view.document)
    view.addEventListener('pointerdown', press => forwardOutsideClick(view, press), true)
    // What watches sizes works at the pace of the editor's window, which may have nothing to draw.
    view.addEventListener('resize', () => window.requestAnimationFrame(() => {}))
  }

  function reattachPanel(panel: PanelName): void {
    const known = detached.get(panel)
    if (!known) return
    const { view, frame, home } = known
    if (!view.closed) layout.panels[panel].win = frameOf(view) // where it opens the next time
    detached.delete(panel)
    layout.panels[panel].pipped = false
    if (home.isConnected) moveFrame(frame, () => home.appendChild(frame))
    view.close()
    if (detached.size === 0) {
      stopStyleMirror?.()
      stopStyleMirror = undefined
    }
    void nextTick(fitWorkspaceColumns)
  }

  async function togglePanelFloat(panel: PanelName): Promise<void> {
    const placement = layout.panels[panel]
    if (placement.pipped) return reattachPanel(panel)
    if (placement.floating) placement.floating = false
    else if (!(await detachPanel(panel, placement.win ?? undefined))) {
      placement.floating = true
      // Its way back is at its top right, which a small window would cut off.
      placement.x = Math.max(0, Math.min(placement.x, window.innerWidth - placement.w))
      placement.y = Math.max(0, Math.min(placement.y, window.innerHeight - placement.h))
    }
    await nextTick()
    fitWorkspaceColumns()
  }

  /** Opens the interface kit's menus and dialogs in the window that shows the panel. */
  function detachedOverlayDefaults(panel: PanelName) {
    const attach = detached.get(panel)?.view.document.body
    if (!attach) return undefined
    const list = { menuProps: { attach } }
    return {
      VDialog: { attach },
      VMenu: { attach },
      VTooltip: { attach },
      VSelect: list,
      VAutocomplete: list,
      VCombobox: list,
    }
  }

  return {
    detachPanel,
    reattachPanel,
    reattachAllPanels: () => PANELS.forEach(reattachPanel),
    windowOf: (panel: PanelName) => detached.get(panel)?.view,
    togglePanelFloat,
    detachedOverlayDefaults,
  } satisfies PanelWindows & Record<string, unknown>
}

/** The kit closes a menu at a click elsewhere, and watches for it in the editor's page only. */
function forwardOutsideClick({ document: page }: Window, { target }: Event): void {
  const menu = [...page.querySelectorAll('.v-overlay--active > .v-overlay__content')].at(-1)
  const pressed = target as Element | null
  if (!menu || !pressed || menu.contains(pressed) || pressed.closest('[aria-expanded="true"]')) return
  for (const type of ['mousedown', 'click']) {
    document.documentElement.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
  }
}

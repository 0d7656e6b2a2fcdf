import { nextTick, onBeforeUnmount, ref, type Ref } from 'vue'
import { copyPageStyles } from '../../services/pageStyles'
import { pictureInPicture } from '../../services/pictureInPicture'

const SIZE = { width: 340, height: 64 }

/**
 * The bar in a small window of its own, which stays in sight while the editor is covered. Only the element moves
 * there: it goes on being driven by the editor's page.
 */
export function useBarWindow(bar: Ref<HTMLElement | null>, themeClass: () => string, onDocked: () => void) {
  const isDetached = ref(false)
  let view: Window | null = null
  let home: { parent: Node; before: Node | null } | null = null

  async function openBarWindow(): Promise<Window | null> {
    const small = await pictureInPicture()
      ?.requestWindow(SIZE)
      .catch(() => null)
    return small ?? window.open('', '', `popup=yes,width=${SIZE.width},height=${SIZE.height}`)
  }

  async function detachRecorderBar(): Promise<void> {
    if (!bar.value || isDetached.value) return
    const opened = await openBarWindow()
    const element = bar.value
    if (!opened) return
    if (!element?.parentNode || isDetached.value) return opened.close() // the recording ended meanwhile
    copyPageStyles(opened)
    const { document: page } = opened
    page.title = 'Recording'
    page.documentElement.lang = document.documentElement.lang
    page.body.className = `recbar-window ${themeClass()}`
    home = { parent: element.parentNode, before: element.nextSibling }
    page.body.append(element)
    view = opened
    isDetached.value = true
    opened.addEventListener('pagehide', dockRecorderBar)
  }

  function dockRecorderBar(): void {
    if (!isDetached.value || !bar.value) return
    isDetached.value = false // first, as closing the window comes back here
    home?.parent.insertBefore(bar.value, home.before)
    home = null
    view?.close()
    view = null
    void nextTick(onDocked)
  }
  onBeforeUnmount(dockRecorderBar)

  return { isDetached, detachRecorderBar, dockRecorderBar }
}

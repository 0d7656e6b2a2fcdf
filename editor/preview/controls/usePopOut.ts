/*
 * Moves the stage element itself into the small window, so there is only ever one stage. The way
 * back leads through closing that window: bringBack and the end of the scope merely close it, and
 * its pagehide handler puts the stage home.
 */
import { onScopeDispose, readonly, ref } from 'vue'
import { copyPageStyles } from '../../services/pageStyles'
import { pictureInPicture } from '../../services/pictureInPicture'
import type { PreviewContext } from '../previewContext'
import { moveWithMedia } from './movedMedia'

/** Shows the stage in a picture-in-picture window, and calls `otherwise` where none can be had. */
export function usePopOut({ stageWrap, fitStage }: PreviewContext, otherwise: () => void) {
  let popped: Window | null = null
  const isAway = ref(false)
  onScopeDispose(() => popped?.close())

  async function popOutPreview(): Promise<void> {
    const wrap = stageWrap.value
    const small = pictureInPicture()
    if (!wrap || !small) return otherwise()
    if (popped) return popped.focus()
    try {
      popped = await small.requestWindow({ width: 480, height: 300 })
      moveInto(popped, wrap)
    } catch {
      popped?.close()
      popped = null
      otherwise()
    }
  }

  function moveInto(view: Window, wrap: HTMLElement): void {
    // Taken before the move, after which the parent would be the other window's body.
    const home = wrap.parentElement
    const { body } = view.document
    copyPageStyles(view)
    // The custom property and the theme class can come from ancestors in the page, so both are
    // read before the stage leaves them.
    const surface = getComputedStyle(wrap).getPropertyValue('--ave-surface-sunken').trim() || '#000'
    body.style.cssText = 'display:flex;height:100vh;margin:0'
    body.style.background = surface
    body.className = wrap.closest('.v-theme--light') ? 'v-theme--light' : 'v-theme--dark'

    view.addEventListener('pagehide', () => {
      popped = null
      isAway.value = false
      // Without its old place in the page, the stage has nowhere to return to.
      if (!home?.isConnected) return
      moveWithMedia(wrap, () => home.prepend(wrap))
      fitStage()
    })
    moveWithMedia(wrap, () => body.append(wrap))
    isAway.value = true
    fitStage()
  }

  return { popOutPreview, isAway: readonly(isAway), bringBack: () => popped?.close() }
}

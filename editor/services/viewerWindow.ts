import { dropBrowserHabits } from './browserHabits'
import { copyPageIcon } from './pageStyles'

/** The element that shows content without running any of it; null for kinds that a page can't show so. */
function viewerFor(content: Blob, view: Document): HTMLElement | null {
  const url = () => URL.createObjectURL(content)
  const [family] = content.type.split('/')
  if (family === 'image') return Object.assign(view.createElement('img'), { src: url() })
  if (family === 'video' || family === 'audio') {
    const player = Object.assign(view.createElement(family), { src: url(), controls: true, autoplay: true })
    player.setAttribute('controlslist', 'nodownload') // it would save under the address, without asking where
    return player
  }
  if (content.type.startsWith('application/pdf'))
    return Object.assign(view.createElement('iframe'), { src: url() })
  return null
}

const styles = `
  body { margin: 0; height: 100vh; display: grid; place-items: center; background: #0f0f1a }
  img, video { max-width: 100vw; max-height: 100vh }
  iframe { width: 100vw; height: 100vh; border: 0 }`

/**
 * Shows a picture, film, sound or PDF in a window of its own. The window belongs to our origin, so other kinds,
 * which could bring scripts with them, are refused. False when nothing was shown.
 */
export function showInWindow(content: Blob, title: string): boolean {
  const viewer = viewerFor(content, document)
  const view = viewer && window.open('about:blank', '', 'popup,width=1100,height=760')
  if (!view) return false
  view.document.title = title
  const style = view.document.createElement('style')
  style.textContent = styles
  view.document.head.append(style)
  view.document.body.append(viewer)
  copyPageIcon(view)
  dropBrowserHabits(view.document)
  view.addEventListener('pagehide', () => URL.revokeObjectURL((viewer as HTMLImageElement).src))
  return true
}

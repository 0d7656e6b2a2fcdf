import { isAudioMime } from '../../model/media'
import { playableUrl } from '../../services/mediaAddress'

interface MediaMetadata {
  durationMs?: number
  width?: number
  height?: number
}

const PATIENCE_MS = 10_000

/** Addresses that the page can look into by itself. */
export function isLocalPlayableUrl(url: string | null | undefined): boolean {
  return /^(tovu-local|blob|data):/.test(url ?? '')
}

/** Length and size of a medium; null when the page can't tell them within ten seconds. It never rejects. */
export async function probeMediaMetadata(url: string, mimeType?: string): Promise<MediaMetadata | null> {
  const element = document.createElement(isAudioMime(mimeType) ? 'audio' : 'video')
  element.preload = 'metadata'
  element.muted = true
  let timer: ReturnType<typeof setTimeout> | undefined
  const found = await new Promise<MediaMetadata | null>(resolve => {
    element.addEventListener('loadedmetadata', () => resolve(metadataOf(element)), { once: true })
    element.addEventListener('error', () => resolve(null), { once: true })
    timer = setTimeout(resolve, PATIENCE_MS, null)
    element.src = playableUrl(url)
  })
  clearTimeout(timer)
  element.removeAttribute('src')
  element.load() // lets go of the medium
  return found
}

function metadataOf(element: HTMLMediaElement): MediaMetadata | null {
  const { duration } = element
  const metadata: MediaMetadata = {}
  if (Number.isFinite(duration) && duration > 0) metadata.durationMs = Math.round(duration * 1000)
  if (element instanceof HTMLVideoElement && element.videoWidth > 0 && element.videoHeight > 0) {
    metadata.width = element.videoWidth
    metadata.height = element.videoHeight
  }
  return Object.keys(metadata).length > 0 ? metadata : null
}

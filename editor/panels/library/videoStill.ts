import { playableUrl } from '../../services/mediaAddress'

/** Many a film starts out of black. */
const AT_MS = 500
const WIDTH = 200
const QUALITY = 0.7
const PATIENCE_MS = 9000

const stills = new Map<string, Promise<string | null>>()
let last: Promise<unknown> = Promise.resolve()

/**
 * A small picture of a video, null when the page can't read its frames. A card with a video element of its own
 * would hold one of the few connections that all media shares. So stills are made one at a time, and kept.
 */
export function videoStill(url: string, durationMs = 0): Promise<string | null> {
  const known = stills.get(url)
  if (known) return known
  const still = last.then(() => capture(playableUrl(url), Math.min(AT_MS, durationMs / 2))).catch(() => null)
  last = still
  stills.set(url, still)
  return still
}

async function capture(address: string, atMs: number): Promise<string> {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, crossOrigin: 'anonymous', preload: 'auto' })
  try {
    await new Promise((ready, fail) => {
      const signal = AbortSignal.timeout(PATIENCE_MS)
      for (const event of ['error', 'abort']) video.addEventListener(event, fail, { once: true })
      signal.addEventListener('abort', fail, { once: true })
      video.addEventListener('loadeddata', ready, { once: true })
      video.src = `${address}#t=${atMs / 1000}`
    })
    const canvas = document.createElement('canvas')
    canvas.width = WIDTH
    canvas.height = Math.round((WIDTH * video.videoHeight) / video.videoWidth)
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/jpeg', QUALITY)
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}

import { playableUrl } from '../../services/mediaAddress'
import { lookIntoMedia } from '../../services/mediaLook'

/** Many a film starts out of black. */
const AT_MS = 500
const WIDTH = 200
const QUALITY = 0.7
const PATIENCE_MS = 9000

export interface VideoStill {
  picture: string
  /** False when the page can't play the film; the picture is FFmpeg's then. */
  isPlayable: boolean
}

const stills = new Map<string, Promise<VideoStill | null>>()
let last: Promise<unknown> = Promise.resolve()

/**
 * A small picture of a video, null when its frames can't be read here. A card with a video element of its own
 * would hold one of the few connections that all media shares. So stills are made one at a time, and kept.
 */
export function videoStill(url: string, durationMs = 0): Promise<VideoStill | null> {
  const known = stills.get(url)
  if (known) return known
  const still = last
    .then(() => capture(playableUrl(url), Math.min(AT_MS, durationMs / 2)))
    .then(picture => ({ picture, isPlayable: true }))
    .catch(() => stillOfUnplayable(url))
  last = still
  stills.set(url, still)
  return still
}

async function stillOfUnplayable(url: string): Promise<VideoStill | null> {
  const [picture] = (await lookIntoMedia(url, 1))?.frames ?? []
  return picture ? { picture, isPlayable: false } : null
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
    if (video.videoWidth === 0) throw new Error('only its sound can be played')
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

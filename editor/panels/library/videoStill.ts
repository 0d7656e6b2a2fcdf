import { canBePlayed } from '../../services/canBePlayed'
import { playableUrl } from '../../services/mediaAddress'
import { lookIntoMedia } from '../../services/mediaLook'
import { mediaVersion } from '../../services/mediaVersion'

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

interface KeptStill {
  still: Promise<VideoStill | null>
  /** When this has changed, a project was opened since, and the file may be another. */
  address: string
  version: Promise<string | null>
}

const stills = new Map<string, KeptStill>()
let last: Promise<unknown> = Promise.resolve()

/**
 * A small picture of a video, null when its frames can't be read here. A card with a video element of its own
 * would hold one of the few connections that all media shares. So stills are made one at a time, and kept.
 */
export function videoStill(url: string, durationMs = 0): Promise<VideoStill | null> {
  const address = playableUrl(url)
  const known = stills.get(url)
  if (known?.address === address) return known.still
  const version = mediaVersion(url)
  const still = (async () => {
    if (known && (await known.version) === (await version)) return known.still
    const made = last.then(() => stillOf(url, Math.min(AT_MS, durationMs / 2))).catch(() => null)
    last = made
    return made
  })()
  stills.set(url, { still, address, version })
  return still
}

async function stillOf(url: string, atMs: number): Promise<VideoStill | null> {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, crossOrigin: 'anonymous', preload: 'auto' })
  try {
    video.src = `${playableUrl(url)}#t=${atMs / 1000}`
    const isPlayable = await canBePlayed(video, PATIENCE_MS)
    if (isPlayable) return { picture: pictureOf(video), isPlayable }
    if (isPlayable === null) {
      stills.delete(url) // the next card tries again
      return null
    }
    const [picture] = (await lookIntoMedia(url, 1))?.frames ?? []
    return picture ? { picture, isPlayable } : null
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}

function pictureOf(video: HTMLVideoElement): string {
  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = Math.round((WIDTH * video.videoHeight) / video.videoWidth)
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', QUALITY)
}

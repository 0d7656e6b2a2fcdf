import { isImageMime } from '../../model/media'
import { clipMeanSpeed, sourceTimeAt } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'
import { playableUrl } from '../../services/mediaAddress'

const LOAD_PATIENCE_MS = 8000
const SEEK_PATIENCE_MS = 4000
/** The very last frame of a source can't always be reached. */
const FROM_END_MS = 50

/** The frame of a neighbour that a new video continues from, as PNG; null when none can be had. */
export async function grabSeedFrame(clip: EditorClip, side: 'left' | 'right'): Promise<Blob | null> {
  if (!clip.srcUrl) return null
  const url = playableUrl(clip.srcUrl)
  try {
    return isImageMime(clip.mimeType) ? await pictureOf(url) : await frameOf(url, seedTimeMs(clip, side))
  } catch {
    return null
  }
}

/** The end of a clip on the left, the start of one on the right; in the source. */
export function seedTimeMs(clip: EditorClip, side: 'left' | 'right'): number {
  const clipMs = side === 'right' ? 0 : clip.durationMs - FROM_END_MS / clipMeanSpeed(clip)
  return Math.max(0, sourceTimeAt(clip, Math.max(0, clipMs)))
}

async function pictureOf(url: string): Promise<Blob | null> {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = url
  await image.decode()
  return drawn(image, image.naturalWidth, image.naturalHeight)
}

async function frameOf(url: string, atMs: number): Promise<Blob | null> {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, crossOrigin: 'anonymous', preload: 'auto', src: url })
  try {
    await once(video, 'loadeddata', LOAD_PATIENCE_MS)
    video.currentTime = atMs / 1000
    // Late, whatever frame is shown will do.
    await once(video, 'seeked', SEEK_PATIENCE_MS).catch((failure: unknown) => {
      if (video.error) throw failure
    })
    return await drawn(video, video.videoWidth || 1280, video.videoHeight || 720)
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}

function once(video: HTMLVideoElement, event: string, patienceMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.timeout(patienceMs)
    signal.addEventListener('abort', () => reject(new Error(`no "${event}" in time`)), { once: true })
    video.addEventListener('error', () => reject(new Error('unreadable')), { once: true, signal })
    video.addEventListener(event, () => resolve(), { once: true, signal })
  })
}

function drawn(source: CanvasImageSource, width: number, height: number): Promise<Blob | null> {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')?.drawImage(source, 0, 0, width, height)
  return new Promise(resolve => canvas.toBlob(resolve, 'image/png'))
}

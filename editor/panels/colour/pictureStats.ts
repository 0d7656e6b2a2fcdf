import { imageColorStats, type ColorStats } from '../../model/look/gradeMatch'
import type { EditorClip } from '../../model/types'
import { playableUrl } from '../../services/mediaAddress'

const PICTURE_WAIT_MS = 5000
const FRAME_WAIT_MS = 6000
const SEEK_WAIT_MS = 2500
const SAMPLE_WIDTH = 320

/** Whether the event comes in time; an error is a no. */
function happens(target: EventTarget, event: string, withinMs: number): Promise<boolean> {
  return new Promise(resolve => {
    const answer = (came: boolean) => () => {
      clearTimeout(timer)
      resolve(came)
    }
    const timer = setTimeout(answer(false), withinMs)
    target.addEventListener(event, answer(true), { once: true })
    target.addEventListener('error', answer(false), { once: true })
  })
}

/** Always measured on a small copy, so that a 4K picture costs no more than another. */
function measure(source: CanvasImageSource, width: number, height: number): ColorStats | null {
  const scale = Math.min(1, SAMPLE_WIDTH / Math.max(1, width))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(2, Math.round(width * scale))
  canvas.height = Math.max(2, Math.round(height * scale))
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return null
  context.drawImage(source, 0, 0, canvas.width, canvas.height)
  return imageColorStats(context.getImageData(0, 0, canvas.width, canvas.height).data)
}

async function statsOfPicture(url: string): Promise<ColorStats | null> {
  const image = new Image()
  image.crossOrigin = 'anonymous' // so that its pixels may be read
  const loaded = happens(image, 'load', PICTURE_WAIT_MS)
  image.src = url
  return (await loaded) ? measure(image, image.naturalWidth, image.naturalHeight) : null
}

async function statsOfVideo(url: string, seconds: number): Promise<ColorStats | null> {
  const video = document.createElement('video')
  video.crossOrigin = 'anonymous'
  video.muted = true
  video.preload = 'auto'
  try {
    const loaded = happens(video, 'loadeddata', FRAME_WAIT_MS)
    video.src = url
    if (!(await loaded)) return null
    const sought = happens(video, 'seeked', SEEK_WAIT_MS)
    video.currentTime = seconds
    await sought // after a while the frame at hand has to do
    return measure(video, video.videoWidth || 640, video.videoHeight || 360)
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}

/** The colours of a clip's picture at a time on the timeline, or null when it can't be read. */
export async function frameStats(clip: EditorClip, atMs: number): Promise<ColorStats | null> {
  const { srcUrl, mimeType, inMs, startMs } = clip
  if (!srcUrl) return null
  const url = playableUrl(srcUrl)
  try {
    if (mimeType?.startsWith('image/')) return await statsOfPicture(url)
    return await statsOfVideo(url, (inMs + Math.max(0, atMs - startMs)) / 1000 + 0.05)
  } catch {
    return null
  }
}

export async function fileStats(file: Blob): Promise<ColorStats | null> {
  const url = URL.createObjectURL(file)
  try {
    return await statsOfPicture(url)
  } catch {
    return null
  } finally {
    URL.revokeObjectURL(url)
  }
}

import { shallowRef, type ShallowRef } from 'vue'
import { times } from '../../model/numbers'
import { canBePlayed } from '../../services/canBePlayed'
import { lookIntoMedia } from '../../services/mediaLook'
import { seekVideoTo } from '../../services/seekVideoTo'
import { footageDetails } from './footageDetails'
import { mediaObjectUrl } from './mediaFetch'

export interface ClipThumbnails {
  /** JPEG data URLs; the list grows while they are being made. */
  frames: Readonly<ShallowRef<readonly string[]>>
  /** Where in the source, from 0 to 1, each frame was taken. */
  fractions: readonly number[]
}

const THUMB_FRAMES = 12
const THUMB_WIDTH = 160
const JPEG_QUALITY = 0.55
const LOAD_TIMEOUT_MS = 9000
const SEEK_WAIT_MS = 1500

const fractions = times(THUMB_FRAMES, i => (i + 0.5) / THUMB_FRAMES)
const pictures = footageDetails(extractThumbnails)

/** The frames of a video source, made in the background on the first request. */
export function useClipThumbnails(url: string | null | undefined): ClipThumbnails {
  return url ? { frames: pictures.detailsOf(url), fractions } : { frames: shallowRef([]), fractions: [] }
}

export function clearThumbnailCache(): void {
  pictures.close()
}

async function* extractThumbnails(url: string, show: (frames: readonly string[]) => void) {
  const address = await mediaObjectUrl(url)
  if (!address) return
  const video = document.createElement('video')
  Object.assign(video, { muted: true, crossOrigin: 'anonymous', preload: 'auto', src: address })
  try {
    const isPlayable = await canBePlayed(video, LOAD_TIMEOUT_MS)
    if (!isPlayable) {
      const found = (await lookIntoMedia(url, THUMB_FRAMES))?.frames ?? []
      // It may only have been slow.
      if (isPlayable === null && found.length === 0) pictures.forget(url)
      return show(found)
    }
    if (!Number.isFinite(video.duration) || video.duration <= 0) return
    const canvas = document.createElement('canvas')
    canvas.width = THUMB_WIDTH
    canvas.height = Math.max(1, Math.round((THUMB_WIDTH * video.videoHeight) / video.videoWidth))
    const context = canvas.getContext('2d')
    const frames: string[] = []
    for (const fraction of fractions) {
      await seekVideoTo(video, video.duration * fraction, SEEK_WAIT_MS)
      context?.drawImage(video, 0, 0, canvas.width, canvas.height)
      frames.push(canvas.toDataURL('image/jpeg', JPEG_QUALITY))
      show([...frames])
      yield
    }
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}

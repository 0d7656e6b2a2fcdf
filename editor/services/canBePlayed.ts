import { inTime } from './inTime'
import { pause } from './pause'

const LOOK_AGAIN_MS = 10

/**
 * Whether a video that begins to load can show its pictures; the first one can then be drawn. Null when that takes too
 * long to find out, as it does on a busy computer: only its own error proves that it can't.
 */
export function canBePlayed(video: HTMLVideoElement, limitMs: number): Promise<boolean | null> {
  const found = new Promise<boolean>(resolve => {
    const loaded = async () => {
      const hasPictures = video.videoWidth > 0 // of some films it knows only the sound
      if (hasPictures) await firstPicture(video)
      resolve(hasPictures)
    }
    video.addEventListener('loadeddata', () => void loaded(), { once: true })
    video.addEventListener('error', () => resolve(false), { once: true })
  })
  return inTime(found, limitMs)
}

/** The event may come a moment before there is anything to draw. */
async function firstPicture(video: HTMLVideoElement): Promise<void> {
  const isLetGo = () => video.readyState === video.HAVE_NOTHING
  while (!isLetGo() && !(await isDrawable(video))) await pause(LOOK_AGAIN_MS)
}

async function isDrawable(video: HTMLVideoElement): Promise<boolean> {
  try {
    const corner = await createImageBitmap(video, 0, 0, 1, 1)
    corner.close()
    return true
  } catch (error) {
    return !(error instanceof DOMException && error.name === 'InvalidStateError')
  }
}

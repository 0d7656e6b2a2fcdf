import type { RenderPayload } from '../../model/store/payloadTypes'
import { playableUrl } from '../../services/mediaAddress'

const LOAD_MS = 6000
const SEEK_MS = 2500

/** A frame of the edit's first footage as an object URL; null when none can be had. */
export async function makePoster(
  payload: RenderPayload,
  urlOf: (orgFileId: string) => string | undefined,
): Promise<string | null> {
  const clip = payload.clips.find(({ sourceType, orgFileId }) => sourceType === 'file' && orgFileId)
  const url = clip?.orgFileId && urlOf(clip.orgFileId)
  if (!url) return null
  const video = document.createElement('video')
  video.muted = true
  video.crossOrigin = 'anonymous'
  video.src = playableUrl(url)
  try {
    if (!(await happens(video, 'loadeddata', LOAD_MS))) return null
    const seeked = happens(video, 'seeked', SEEK_MS)
    video.currentTime = Math.max(0, clip.inMs / 1000 + 0.1)
    await seeked
    const canvas = document.createElement('canvas')
    canvas.width = video.videoWidth || 640
    canvas.height = video.videoHeight || 360
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height)
    const picture = await new Promise<Blob | null>(done => canvas.toBlob(done, 'image/jpeg', 0.8))
    return picture && URL.createObjectURL(picture)
  } catch {
    return null
  } finally {
    video.removeAttribute('src')
    video.load()
  }
}

/** False when it does not come in time, or the medium fails. */
function happens(video: HTMLVideoElement, event: string, withinMs: number): Promise<boolean> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, withinMs, false)
    const settle = (came: boolean) => {
      clearTimeout(timer)
      resolve(came)
    }
    video.addEventListener(event, () => settle(true), { once: true })
    video.addEventListener('error', () => settle(false), { once: true })
  })
}

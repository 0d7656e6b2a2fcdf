/*
 * Turns the payload's first file clip into a JPEG and hands it back as an object URL. makePoster
 * finds the clip and its address, then readVideoFrame gets pictureOf as the callback that draws
 * the frame. A missing address or a failed read ends in null, not in a rejection.
 */
import type { RenderPayload } from '../../model/store/payloadTypes'
import { readVideoFrame } from '../../panels/videoFrame'
import { playableUrl } from '../../services/mediaAddress'

const PATIENCE = { loadMs: 6000, seekMs: 2500 }

/** A frame of the edit's first footage as an object URL; null when none can be had. */
export async function makePoster(
  payload: RenderPayload,
  urlOf: (orgFileId: string) => string | undefined,
): Promise<string | null> {
  const clip = payload.clips.find(({ sourceType, orgFileId }) => sourceType === 'file' && orgFileId)
  const url = clip?.orgFileId && urlOf(clip.orgFileId)
  if (!url) return null
  try {
    // A clip that starts at 2000 ms is read at 2100; the floor keeps the time from going below
    // zero.
    const atMs = Math.max(0, clip.inMs + 100)
    const picture = await readVideoFrame(playableUrl(url), atMs, PATIENCE, pictureOf)
    // The picture stays in memory until the caller revokes this URL.
    return picture && URL.createObjectURL(picture)
  } catch {
    return null
  }
}

function pictureOf(video: HTMLVideoElement): Promise<Blob | null> {
  const canvas = document.createElement('canvas')
  canvas.width = video.videoWidth || 640
  canvas.height = video.videoHeight || 360
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height)
  return new Promise(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.8))
}

/*
 * Reads shape, resolution and length from a local file through a temporary object URL. Images are
 * measured as pictures, while video and audio load their metadata in a media element. What can't
 * be read is left out of the result.
 */
import type { AspectKey } from '../../../model/types'
import { inTime } from '../../inTime'
import { pictureSize } from '../../pictureSize'
import { nearestAspectKey, nearestResolution } from '../sourceFormat'

export interface FileFormat {
  aspectKey?: AspectKey
  /** The smaller side as people name it, such as 1080. */
  resolution?: number
  durationMs?: number
}

const longestProbeMs = 6000

export function isMediaFile(file: File): boolean {
  // Goes by the MIME type alone, so a file with an empty type isn't media.
  return /^(video|image|audio)\//i.test(file.type)
}

export function nearestAspectAndResolution(width: number, height: number) {
  return { aspectKey: nearestAspectKey(width, height), resolution: nearestResolution(width, height) }
}

/** What a new project can take over from a file; nothing for one that the page can't read in time. */
export async function probeDroppedFile(file: File): Promise<FileFormat> {
  if (!isMediaFile(file)) return {}
  const url = URL.createObjectURL(file)
  try {
    const probe = /^image\//i.test(file.type) ? probeImage(url) : probeTimed(url, file.type)
    return (await inTime(probe, longestProbeMs)) ?? {}
  } finally {
    // Runs after success, failure or timeout alike; an unrevoked URL would keep the file's data
    // held by the page.
    URL.revokeObjectURL(url)
  }
}

async function probeImage(url: string): Promise<FileFormat> {
  const { width, height } = await pictureSize(url)
  return formatOf(width, height)
}

function probeTimed(url: string, mimeType: string): Promise<FileFormat> {
  return new Promise(resolve => {
    const media = document.createElement(/^audio\//i.test(mimeType) ? 'audio' : 'video')
    media.preload = 'metadata'
    // An endless or unknown duration is left out; 2.5 seconds becomes 2500.
    media.onloadedmetadata = () =>
      resolve({
        ...(Number.isFinite(media.duration) && { durationMs: Math.round(media.duration * 1000) }),
        ...(media instanceof HTMLVideoElement && formatOf(media.videoWidth, media.videoHeight)),
      })
    media.onerror = () => resolve({})
    media.src = url
  })
}

function formatOf(width: number, height: number): FileFormat {
  // A side of 0 means no picture, so no format is derived.
  return width && height ? nearestAspectAndResolution(width, height) : {}
}

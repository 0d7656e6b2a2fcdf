import type { LocalMediaFile } from '../../../bridge/localMedia'
import { DEFAULT_STILL_MS, MIN_CLIP_MS } from '../../model/limits'
import { isAudioMime, isImageMime } from '../../model/media'
import type { MediaItem } from '../../model/types'
import { probeMediaMetadata } from '../../render/capture/probeMediaMetadata'
import { canLookIntoMedia, lookIntoMedia } from '../../services/mediaLook'

interface FoundMedia {
  /** A sound's, where there is nothing to see, whatever the file is called. */
  mimeType: string
  durationMs: number
}

/**
 * What a video or sound really is. Rejects when nothing on this computer can read it. The page takes a file that has
 * broken off for as long as the whole; of that only what is there counts.
 */
export async function findMedia(url: string, mimeType: string, isBrokenOff = false): Promise<FoundMedia> {
  const page = isBrokenOff ? null : await probeMediaMetadata(url, mimeType)
  const isClear = page?.durationMs && (page.width || isAudioMime(mimeType))
  if (isClear || !canLookIntoMedia(url)) return found(mimeType, page?.durationMs)
  // The page hears a film that it can't show, and a recording may not tell it when it ends.
  const look = await lookIntoMedia(url, 0)
  if (!look && !page?.durationMs) throw new Error('neither a film nor a sound')
  return found(look?.picture === null ? soundType(mimeType) : mimeType, page?.durationMs ?? look?.durationMs)
}

const found = (mimeType: string, durationMs = 0): FoundMedia => ({
  mimeType,
  durationMs: durationMs ? Math.max(MIN_CLIP_MS, durationMs) : DEFAULT_STILL_MS,
})

const soundType = (mimeType: string) =>
  /^video\//.test(mimeType) ? mimeType.replace('video', 'audio') : 'audio/mpeg'

/** Footage that is used where it lies on this device. Rejects when it can't be read. */
export async function mediaOfDeviceFile(
  { id, url, name, sizeBytes, mimeType, isBrokenOff }: LocalMediaFile,
  /** As the system knows it, where its name says nothing. */
  givenType = '',
): Promise<MediaItem> {
  if (sizeBytes === 0) throw new Error('empty')
  const media = { orgFileId: `local:${id}`, srcUrl: url, label: name }
  const stillType = [mimeType, givenType].find(isImageMime)
  if (stillType) return { ...media, mimeType: stillType }
  return { ...media, ...(await findMedia(url, mimeType || givenType, isBrokenOff)) }
}

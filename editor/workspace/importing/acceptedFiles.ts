import { DEFAULT_STILL_MS, MIN_CLIP_MS } from '../../model/limits'
import { isImageMime } from '../../model/media'
import { fileExtension } from '../../services/fileKinds'
import { canLookIntoMedia, lookIntoMedia } from '../../services/mediaLook'
import { probeMediaMetadata } from '../../render/capture/probeMediaMetadata'

const STILLS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp', 'heic']
const TIMED = ['mp4', 'mov', 'm4v', 'webm', 'mkv', 'avi', 'mp3', 'm4a', 'wav', 'aac', 'ogg', 'flac']

type NamedFile = Pick<File, 'name' | 'type'>

/** Whether the editor takes a file of this device. Its name decides only where it has no type. */
export function isAcceptedFile({ name, type }: NamedFile): boolean {
  if (type) return /^(video|audio|image)\//.test(type)
  return [...STILLS, ...TIMED].includes(fileExtension(name))
}

export function isStillFile({ name, type }: NamedFile): boolean {
  return type ? isImageMime(type) : STILLS.includes(fileExtension(name))
}

/** The length to give a video or sound. Rejects when nothing on this computer can read it. */
export async function probedLengthMs(url: string, mimeType: string): Promise<number> {
  const durationMs = (await probeMediaMetadata(url, mimeType))?.durationMs ?? (await foreignLengthMs(url))
  return durationMs ? Math.max(MIN_CLIP_MS, durationMs) : DEFAULT_STILL_MS
}

/** Of media that the page can't open, though an export can. */
export async function foreignLengthMs(url: string): Promise<number | undefined> {
  if (!canLookIntoMedia(url)) return undefined
  const look = await lookIntoMedia(url, 0)
  if (!look) throw new Error('neither a film nor a sound')
  return look.durationMs
}

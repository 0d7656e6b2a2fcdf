import { isImageMime } from '../../model/media'
import { clipMeanSpeed, sourceTimeAt } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'
import { readPicture } from '../../panels/readPicture'
import { readVideoFrame } from '../../panels/videoFrame'
import { playableUrl } from '../../services/mediaAddress'

const PATIENCE = { loadMs: 8000, seekMs: 4000 }
/** The very last frame of a source can't always be reached. */
const FROM_END_MS = 50

/** The frame of a neighbour that a new video continues from, as PNG; null when none can be had. */
export async function grabSeedFrame(clip: EditorClip, side: 'left' | 'right'): Promise<Blob | null> {
  if (!clip.srcUrl) return null
  const url = playableUrl(clip.srcUrl)
  try {
    if (isImageMime(clip.mimeType)) return await readPicture(await (await fetch(url)).blob(), drawn)
    return await readVideoFrame(url, seedTimeMs(clip, side), PATIENCE, video =>
      drawn(video, video.videoWidth || 1280, video.videoHeight || 720),
    )
  } catch {
    return null
  }
}

/** The end of a clip on the left, the start of one on the right; in the source. */
function seedTimeMs(clip: EditorClip, side: 'left' | 'right'): number {
  const clipMs = side === 'right' ? 0 : clip.durationMs - FROM_END_MS / clipMeanSpeed(clip)
  return clip.inMs + sourceTimeAt(clip, Math.max(0, clipMs))
}

/** Not on a canvas of the page, which would have to write a large PNG itself. */
function drawn(source: CanvasImageSource, width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')?.drawImage(source, 0, 0, width, height)
  return canvas.convertToBlob({ type: 'image/png' })
}

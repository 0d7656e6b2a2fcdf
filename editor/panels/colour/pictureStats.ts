import { imageColorStats, type ColorStats } from '../../model/look/gradeMatch'
import { isImageMime } from '../../model/media'
import { sourceTimeAt } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'
import { playableUrl } from '../../services/mediaAddress'
import { readPicture } from '../readPicture'
import { readVideoFrame } from '../videoFrame'

const FRAME_WAIT = { loadMs: 6000, seekMs: 2500 }
const SAMPLE_WIDTH = 320
/** A coarser way would keep the grain of a large photo, and take it for contrast. */
const SAMPLE = { resizeWidth: SAMPLE_WIDTH, resizeQuality: 'medium' } as const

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

/** The colours of a clip's picture at a time on the timeline, or null when it can't be read. */
export async function frameStats(clip: EditorClip, atMs: number): Promise<ColorStats | null> {
  const { srcUrl, mimeType, inMs, startMs } = clip
  if (!srcUrl) return null
  const url = playableUrl(srcUrl)
  try {
    if (isImageMime(mimeType)) return await fileStats(await (await fetch(url)).blob())
    const sourceMs = inMs + sourceTimeAt(clip, atMs - startMs) + 50
    return await readVideoFrame(url, sourceMs, FRAME_WAIT, video =>
      measure(video, video.videoWidth || 640, video.videoHeight || 360),
    )
  } catch {
    return null
  }
}

export async function fileStats(file: Blob): Promise<ColorStats | null> {
  try {
    return await readPicture(file, measure, SAMPLE)
  } catch {
    return null
  }
}

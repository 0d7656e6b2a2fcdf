import { isAudioMime, isImageMime } from '../../model/media'
import type { EditorComposition } from '../../model/types'
import { playableUrl } from '../../services/mediaAddress'
import { pictureSize } from '../../services/pictureSize'
import { newCanvas, pngBase64 } from '../pictures/drawnPicture'
import type { SourceFacts } from '../plan/planOptions'

const PATIENCE_MS = 5000
/** Browsers allow a page only so many players. */
const AT_ONCE = 6

const MATRICES: Readonly<Record<string, SourceFacts['matrix']>> = {
  smpte170m: 'bt601',
  bt470bg: 'bt601',
  'bt2020-ncl': 'bt2020',
}

/** Size and colours of a medium as this page shows it; null when that can't be found out in time. */
export async function probeSourceSize(url: string, isImage: boolean): Promise<SourceFacts | null> {
  const patience = new Promise<null>(resolve => setTimeout(resolve, PATIENCE_MS, null))
  return isImage ? Promise.race([imageSize(url), patience]) : videoFacts(url, patience)
}

async function imageSize(url: string): Promise<SourceFacts | null> {
  const { width: w, height: h } = await pictureSize(playableUrl(url))
  return w > 0 ? { w, h, ...(await motionOf(url)) } : null
}

/** How a picture that moves is exported: a GIF or PNG as it is, a WebP, of which FFmpeg shows nothing, as a still. */
async function motionOf(url: string): Promise<Pick<SourceFacts, 'animated' | 'still'>> {
  try {
    const data = await (await fetch(playableUrl(url))).arrayBuffer()
    const [first = 0] = new Uint8Array(data)
    const type = { 0x47: 'image/gif', 0x89: 'image/png', 0x52: 'image/webp' }[first]
    if (!type) return {}
    const decoder = new ImageDecoder({ data: data.slice(), type })
    await decoder.tracks.ready
    const frames = decoder.tracks.selectedTrack?.frameCount ?? 1
    decoder.close()
    if (frames < 2) return {}
    return type === 'image/webp' ? { still: await pngOf(new Blob([data], { type })) } : { animated: true }
  } catch {
    return {} // another site's picture, which may be shown but not read
  }
}

async function pngOf(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file)
  const canvas = newCanvas(picture.width, picture.height)
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  picture.close()
  return pngBase64(canvas)
}

async function videoFacts(url: string, patience: Promise<null>): Promise<SourceFacts | null> {
  const video = document.createElement('video')
  video.muted = true
  video.preload = 'auto'
  // Only the host of local media lets other pages read what it sends.
  if (url.startsWith('tovu-local:')) video.crossOrigin = 'anonymous'
  const told = new Promise(resolve => {
    for (const event of ['loadeddata', 'error']) video.addEventListener(event, resolve, { once: true })
  })
  video.src = playableUrl(url)
  await Promise.race([told, patience])
  const { videoWidth: w, videoHeight: h } = video
  const colours = w > 0 ? coloursOf(video) : {}
  video.removeAttribute('src')
  video.load()
  return w > 0 ? { w, h, ...colours } : null
}

/** How the browser reads the film's colours and transparency, so that the export reads them in the same way. */
function coloursOf(video: HTMLVideoElement): Pick<SourceFacts, 'alpha' | 'matrix' | 'hdr'> {
  try {
    const frame = new VideoFrame(video)
    const { matrix, transfer } = frame.colorSpace.toJSON() as { matrix?: string; transfer?: string }
    const alpha = /A/.test(frame.format ?? '')
    frame.close()
    const known = MATRICES[matrix ?? '']
    const hdr = transfer === 'pq' || transfer === 'hlg' ? transfer : undefined
    return { ...(alpha && { alpha }), ...(known && { matrix: known }), ...(hdr && { hdr }) }
  } catch {
    return {} // nothing decoded yet, or another site's film that may be shown but not read
  }
}

/** Facts about the footage of a composition by clip id; each medium is looked at once. */
export async function probeOverlayDims({
  tracks,
  clips,
}: Pick<EditorComposition, 'tracks' | 'clips'>): Promise<Record<string, SourceFacts>> {
  const isShown = (trackId: string) =>
    tracks.some(({ id, kind, disabled }) => id === trackId && kind === 'video' && !disabled)
  const seen = clips.flatMap(({ id, trackId, sourceType, srcUrl, mimeType }) =>
    sourceType === 'file' && srcUrl && isShown(trackId) && !isAudioMime(mimeType)
      ? [{ id, srcUrl, isImage: isImageMime(mimeType) }]
      : [],
  )
  const media = new Map(seen.map(({ srcUrl, isImage }) => [srcUrl, isImage]))
  const facts = new Map<string, SourceFacts | null>()
  const waiting = media.entries()
  const worker = async () => {
    for (const [url, isImage] of waiting) facts.set(url, await probeSourceSize(url, isImage))
  }
  await Promise.all(Array.from({ length: AT_ONCE }, worker))
  return Object.fromEntries(
    seen.flatMap(({ id, srcUrl }) => {
      const found = facts.get(srcUrl)
      return found ? [[id, found]] : []
    }),
  )
}

import { isAudioMime, isImageMime, isWorkspaceFile } from '../../model/media'
import type { EditorClip, EditorComposition } from '../../model/types'
import { canBePlayed } from '../../services/canBePlayed'
import { inTime } from '../../services/inTime'
import { playableUrl } from '../../services/mediaAddress'
import { canLookIntoMedia, lookIntoMedia } from '../../services/mediaLook'
import { pictureSize } from '../../services/pictureSize'
import { pictureType } from '../../services/pictureType'
import { VideoEditorApi } from '../../services/videoEditorApi'
import { newCanvas, pngBase64 } from '../pictures/drawnPicture'
import type { SourceFacts } from '../plan/planOptions'
import { photoProfile } from './photoProfile'

/** A film gets some time to tell its size and colours; then those are asked who export it, where they can be. */
const FILM_PATIENCE_MS = 5000
/** On a busy computer media can take long; a server that never answers must not hold up the export for longer. */
const LONGEST_PATIENCE_MS = 20_000
/** Browsers allow a page only so many players. */
const AT_ONCE = 6
const LARGEST_SIDE = 3840

const MAY_MOVE = new Set(['image/gif', 'image/png', 'image/webp'])

const MATRICES: Readonly<Record<string, SourceFacts['matrix']>> = {
  smpte170m: 'bt601',
  bt470bg: 'bt601',
  'bt2020-ncl': 'bt2020',
}

/** Size and colours of a medium; null when they can't be found out. */
export const probeSourceSize = (
  url: string,
  isImage: boolean,
  othersKnow = false,
): Promise<SourceFacts | null> => (isImage ? imageFacts(url) : videoFacts(url, othersKnow))

/** The cloud's name of a medium that it exports from its own files. */
const cloudFileOf = ({ srcUrl = '', orgFileId }: EditorClip, orgId: string): string | undefined =>
  orgId && orgFileId && isWorkspaceFile(orgFileId) && !srcUrl.startsWith('tovu-local:')
    ? orgFileId
    : undefined

/** Of a medium that only the export can open: the shell knows those of this device, the cloud its own. */
async function foreignFacts(clip: EditorClip, orgId: string): Promise<SourceFacts | null> {
  const { srcUrl = '', mimeType } = clip
  const cloudFile = cloudFileOf(clip, orgId)
  const look = cloudFile ? null : await lookIntoMedia(srcUrl, 0)
  const told = cloudFile
    ? (await VideoEditorApi.probe(orgId, cloudFile)).data
    : look && { ...look.picture, durationMs: look.durationMs }
  const { width: w, height: h, durationMs, alpha, matrix, hdr } = told ?? {}
  if (!w || !h) return null
  if (isImageMime(mimeType)) return { w, h }
  return {
    w,
    h,
    ...(durationMs && { durationMs }),
    ...(alpha && { alpha }),
    ...(matrix && { matrix }),
    ...(hdr && { hdr }),
  }
}

async function imageFacts(url: string): Promise<SourceFacts | null> {
  const { width: w = 0, height: h = 0 } =
    (await inTime(pictureSize(playableUrl(url)), LONGEST_PATIENCE_MS)) ?? {}
  return w > 0 ? { w, h, ...(await readableForm(url, { w, h })) } : null
}

/**
 * How a picture is exported that FFmpeg can't simply repeat: a GIF or PNG that moves as it is; a WebP that moves, of
 * which FFmpeg shows nothing, and a drawing as a still; a photo with the colours of its profile, which FFmpeg ignores.
 */
async function readableForm(
  url: string,
  size: Pick<SourceFacts, 'w' | 'h'>,
): Promise<Pick<SourceFacts, 'animated' | 'still' | 'profile'>> {
  try {
    const file = await (await fetch(playableUrl(url))).blob()
    if (file.type.startsWith('image/svg')) return { still: await pngOfDrawing(file, size) }
    const data = await file.arrayBuffer()
    const type = pictureType(data) ?? ''
    if (MAY_MOVE.has(type) && (await frameCount(data, type)) > 1)
      return type === 'image/webp' ? { still: await pngOf(new Blob([data], { type })) } : { animated: true }
    const profile = await photoProfile(data)
    return profile ? { profile } : {}
  } catch {
    return {} // another site's picture, which may be shown but not read
  }
}

async function frameCount(data: ArrayBuffer, type: string): Promise<number> {
  const decoder = new ImageDecoder({ data: data.slice(), type })
  await decoder.tracks.ready
  const frames = decoder.tracks.selectedTrack?.frameCount ?? 1
  decoder.close()
  return frames
}

/** A drawing is sharp at any size, so it is drawn as large as a film can be. */
async function pngOfDrawing(file: Blob, { w, h }: Pick<SourceFacts, 'w' | 'h'>): Promise<string> {
  const url = URL.createObjectURL(file)
  try {
    const scale = Math.max(1, LARGEST_SIDE / Math.max(w, h))
    const drawing = new Image(Math.round(w * scale), Math.round(h * scale))
    drawing.src = url
    await drawing.decode()
    const canvas = newCanvas(drawing.width, drawing.height)
    canvas.getContext('2d')?.drawImage(drawing, 0, 0, drawing.width, drawing.height)
    return pngBase64(canvas)
  } finally {
    URL.revokeObjectURL(url)
  }
}

async function pngOf(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file)
  const canvas = newCanvas(picture.width, picture.height)
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  picture.close()
  return pngBase64(canvas)
}

async function videoFacts(url: string, othersKnow: boolean): Promise<SourceFacts | null> {
  const video = document.createElement('video')
  video.muted = true
  video.preload = 'auto'
  // Only the host of local media lets other pages read what it sends.
  if (url.startsWith('tovu-local:')) video.crossOrigin = 'anonymous'
  const told = canBePlayed(video, 2 * LONGEST_PATIENCE_MS)
  video.src = playableUrl(url)
  const isTold = await inTime(told, othersKnow ? FILM_PATIENCE_MS : LONGEST_PATIENCE_MS)
  // The size comes first. Without its colours, a film that can be seen through would be exported as if it could not.
  const isHalfTold = video.videoWidth > 0 && !isTold
  if (isHalfTold && !othersKnow) await told
  const { videoWidth: w, videoHeight: h, duration } = video
  const durationMs = Number.isFinite(duration) ? Math.ceil(1000 * duration) : 0 // recordings may not tell
  const colours = w > 0 ? coloursOf(video) : {}
  video.removeAttribute('src')
  video.load()
  if (w === 0 || (isHalfTold && othersKnow)) return null
  return { w, h, ...(durationMs && { durationMs }), ...colours }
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
    return {} // nothing decoded, or another site's film that may be shown but not read
  }
}

/** Facts about the footage of a composition by clip id; each medium is looked at once. */
export async function probeOverlayDims(
  { tracks, clips }: Pick<EditorComposition, 'tracks' | 'clips'>,
  orgId = '',
): Promise<Record<string, SourceFacts>> {
  const isShown = (trackId: string) =>
    tracks.some(({ id, kind, disabled }) => id === trackId && kind === 'video' && !disabled)
  const seen = clips.flatMap(clip => {
    const { id, trackId, sourceType, srcUrl, mimeType } = clip
    const isFootage = sourceType === 'file' && isShown(trackId) && !isAudioMime(mimeType)
    return isFootage && srcUrl ? [{ id, srcUrl, clip }] : []
  })
  const media = new Map(seen.map(({ srcUrl, clip }) => [srcUrl, clip]))
  const facts = new Map<string, SourceFacts | null>()
  const waiting = media.entries()
  const worker = async () => {
    for (const [url, clip] of waiting) {
      const othersKnow = cloudFileOf(clip, orgId) !== undefined || canLookIntoMedia(url)
      const found = await probeSourceSize(url, isImageMime(clip.mimeType), othersKnow)
      facts.set(url, found ?? (await foreignFacts(clip, orgId)))
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, worker))
  return Object.fromEntries(
    seen.flatMap(({ id, srcUrl }) => {
      const found = facts.get(srcUrl)
      return found ? [[id, found]] : []
    }),
  )
}

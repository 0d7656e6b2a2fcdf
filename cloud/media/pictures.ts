/*
 * Makes JPEG pictures of stored images and videos and keeps them for the next request. Both
 * exported functions hand their way of making one to a shared function, which first looks for a
 * kept picture. HEIC photos are decoded into a work file, while other sources are read from
 * FFmpeg's output. An empty buffer means failure throughout and ends as a refusal.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { moveFile } from '../../media/moveFile'
import { decodePhoto } from '../../media/photos'
import type { Cloud } from '../cloud'
import type { FileRow } from '../files/records'
import { Refusal } from '../refusal'

/**
 * The picture goes to a pipe, which has no file name to tell the format, so the format is stated.
 */
const jpeg = ['-frames:v', '1', '-c:v', 'mjpeg', '-f', 'image2pipe', 'pipe:1']
/**
 * 1920×1080 becomes 480×270, and narrower pictures keep their width. The -2 keeps the proportions
 * with an even height; the quotes keep the comma from ending the filter.
 */
const smaller = "scale='min(480,iw)':-2"
const small = ['-vf', smaller, '-q:v', '4']

/** A small picture of an image or of a moment near the start of a video. */
export function thumbnail(cloud: Cloud, file: FileRow): Promise<Buffer> {
  return derived(cloud, file, 'thumbnail.jpg', async source => {
    if (/^image\/hei[cf]/.test(file.mimeType)) return photo(cloud, source, { filter: smaller, quality: 4 })
    const isVideo = file.mimeType.startsWith('video/')
    // A video shorter than a second has no frame there and gives no output, so its first frame is
    // taken below.
    const later = isVideo ? await cloud.ffmpeg.run(source, ['-ss', '1'], [...small, ...jpeg]) : null
    if (later && later.output.length > 0) return later.output
    return (await cloud.ffmpeg.run(source, [], [...small, ...jpeg])).output
  })
}

/** Browsers can't show HEIC photos. */
export function heicToJpeg(cloud: Cloud, file: FileRow): Promise<Buffer> {
  return derived(cloud, file, 'full.jpg', source => photo(cloud, source, { quality: 2 }))
}

/** Empty when nothing on this computer can read it. */
async function photo(
  { ffmpeg, blobs }: Cloud,
  source: string,
  look: Parameters<typeof decodePhoto>[3],
): Promise<Buffer> {
  const picture = join(blobs.workFolder, `${crypto.randomUUID()}.jpg`)
  try {
    const isDone = await ffmpeg.inTurn(() => decodePhoto(ffmpeg.program, source, picture, look))
    return isDone ? await readFile(picture) : Buffer.alloc(0)
  } finally {
    // With force, a picture that was never written is no error.
    await rm(picture, { force: true })
  }
}

/** Made once and kept beside the file. */
async function derived(
  cloud: Cloud,
  file: FileRow,
  kind: string,
  make: (source: string) => Promise<Buffer>,
): Promise<Buffer> {
  // The path depends on the blob, not the file's id, so files with the same blob share their
  // picture.
  const path = cloud.blobs.derivedPath(file.blob, kind)
  const known = await readFile(path).catch(() => null)
  if (known) return known
  const made = cloud.ffmpeg.isPresent ? await make(cloud.blobs.pathOf(file.blob)) : Buffer.alloc(0)
  // Nothing is kept after a failure, so the next request tries again.
  if (made.length === 0)
    throw new Refusal(501, `FFmpeg on this computer can’t make a picture of “${file.displayName}”.`)
  await mkdir(dirname(path), { recursive: true })
  // Written under a name of its own and then moved, so that no reader finds half a picture at the
  // final path.
  const part = `${path}.${crypto.randomUUID()}`
  await writeFile(part, made)
  await moveFile(part, path)
  return made
}

import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Cloud } from '../cloud'
import type { FileRow } from '../files/records'
import { Refusal } from '../refusal'

const jpeg = ['-frames:v', '1', '-c:v', 'mjpeg', '-f', 'image2pipe', 'pipe:1']
const small = ['-vf', "scale='min(480,iw)':-2", '-q:v', '4']

/** A small picture of an image or of a moment near the start of a video. */
export function thumbnail(cloud: Cloud, file: FileRow): Promise<Buffer> {
  return derived(cloud, file, 'thumbnail.jpg', async source => {
    const isVideo = file.mimeType.startsWith('video/')
    const later = isVideo ? await cloud.ffmpeg.run(source, ['-ss', '1'], [...small, ...jpeg]) : null
    if (later && later.output.length > 0) return later.output
    return (await cloud.ffmpeg.run(source, [], [...small, ...jpeg])).output
  })
}

/** Browsers can't show HEIC photos; older FFmpeg builds can't read them either. */
export function heicToJpeg(cloud: Cloud, file: FileRow): Promise<Buffer> {
  return derived(
    cloud,
    file,
    'full.jpg',
    async source => (await cloud.ffmpeg.run(source, [], ['-q:v', '2', ...jpeg])).output,
  )
}

/** Made once and kept beside the file. */
async function derived(
  cloud: Cloud,
  file: FileRow,
  kind: string,
  make: (source: string) => Promise<Buffer>,
): Promise<Buffer> {
  const path = cloud.blobs.derivedPath(file.blob, kind)
  const known = await readFile(path).catch(() => null)
  if (known) return known
  const made = cloud.ffmpeg.isPresent ? await make(cloud.blobs.pathOf(file.blob)) : Buffer.alloc(0)
  if (made.length === 0)
    throw new Refusal(501, `FFmpeg on this computer can’t make a picture of “${file.displayName}”.`)
  await mkdir(dirname(path), { recursive: true })
  const part = `${path}.${crypto.randomUUID()}`
  await writeFile(part, made)
  await rename(part, path)
  return made
}

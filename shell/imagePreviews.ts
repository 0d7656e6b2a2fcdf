/*
 * Chooses the file that is served for a path: HEIC and HEIF photos become JPEGs, everything else
 * stays as it is. A photo's key is made of its path, size and modification time, and is looked up
 * first among this run's answers, then on the disk, before anything is decoded. Where a step of
 * this fails, the original is served.
 */
import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { mimeTypeByName } from '../media/formats'
import { moveFile } from '../media/moveFile'
import { decodePhoto } from '../media/photos'

interface ServableFile {
  path: string
  mimeType: string
}

const mostPreviews = 400
/**
 * The width only shrinks: 4032x3024 becomes 1600x1200, and a photo 800 wide stays so. The -2 has
 * FFmpeg derive an even height that keeps the proportions.
 */
const look = { filter: "scale='min(1600,iw)':-2", quality: 4 }

/** Photos that no browser shows are served as JPEG previews, made once and kept. */
export class ImagePreviews {
  readonly #folder: string
  readonly #findFfmpeg: () => string | null
  /** What each photo is served as for this run. One that was saved anew has another key. */
  readonly #answers = new Map<string, Promise<ServableFile>>()
  #pruned: Promise<void> | undefined

  constructor(dataDir: string, findFfmpeg: () => string | null) {
    this.#folder = join(dataDir, 'image-previews')
    this.#findFfmpeg = findFfmpeg
  }

  servableFor(path: string): ServableFile | Promise<ServableFile> {
    const original = { path, mimeType: mimeTypeByName(path) }
    return /^image\/hei[cf]$/.test(original.mimeType) ? this.#previewOr(original) : original
  }

  async #previewOr(original: ServableFile): Promise<ServableFile> {
    const key = await keyOf(original.path).catch(() => null)
    if (!key) return original
    // Nothing is awaited between this lookup and the `set` below, so two callers with the same key
    // can't both start a decoding.
    const known = this.#answers.get(key)
    if (known) return known
    const answer = this.#makePreview(original.path, key).then(
      preview => (preview ? { path: preview, mimeType: 'image/jpeg' } : original),
      () => original,
    )
    // A fallback to the original is remembered too: a photo that failed is not tried again in this
    // run unless its key changes.
    this.#answers.set(key, answer)
    return answer
  }

  async #makePreview(source: string, key: string): Promise<string | null> {
    const preview = join(this.#folder, `${key}.jpg`)
    if (existsSync(preview)) return preview
    // Callers share one pruning for each instance and wait for it, so it can't remove a preview
    // that they are about to write.
    await (this.#pruned ??= this.#prune())
    const ffmpeg = this.#findFfmpeg()
    if (!ffmpeg) return null
    await mkdir(this.#folder, { recursive: true })
    // The final name is given only after a successful decoding, because `existsSync` above takes
    // any file of that name as finished. The random part keeps simultaneous writers apart.
    const unfinished = join(this.#folder, `${key}.${randomUUID()}.part.jpg`)
    try {
      if (!(await decodePhoto(ffmpeg, source, unfinished, look))) return null
      await moveFile(unfinished, preview)
      return preview
    } finally {
      await rm(unfinished, { force: true })
    }
  }

  async #prune() {
    const names = await readdir(this.#folder).catch(() => [])
    const dated = await Promise.all(
      names
        .filter(name => name.endsWith('.jpg'))
        .map(async name => {
          const path = join(this.#folder, name)
          // A file that can't be examined counts as the oldest.
          return { path, changedAt: (await stat(path).catch(() => null))?.mtimeMs ?? 0 }
        }),
    )
    dated.sort((a, b) => b.changedAt - a.changedAt)
    await Promise.all(dated.slice(mostPreviews).map(({ path }) => rm(path, { force: true })))
  }
}

async function keyOf(photo: string): Promise<string> {
  const { size, mtimeMs } = await stat(photo)
  return createHash('sha1')
    .update(`${photo}:${size}:${Math.round(mtimeMs)}`)
    .digest('hex')
    .slice(0, 20)
}

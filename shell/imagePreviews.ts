import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { findOnPath } from '../platform/findBrowser'
import { convertPicture } from './convertPicture'
import { mimeFor } from './mediaTypes'
import { runProgram } from './runProgram'

interface ServableFile {
  path: string
  mimeType: string
}

const mostPreviews = 400
const widest = "scale='min(1600,iw)':-2"
const onePicture = ['-frames:v', '1', '-q:v', '4']

/** Photos that no browser shows are served as JPEG previews, made once and kept. */
export class ImagePreviews {
  readonly #folder: string
  readonly #findFfmpeg: () => string | null
  /** What each photo is served as for this run. */
  readonly #answers = new Map<string, Promise<ServableFile>>()
  #pruned: Promise<void> | undefined

  constructor(dataDir: string, findFfmpeg: () => string | null) {
    this.#folder = join(dataDir, 'image-previews')
    this.#findFfmpeg = findFfmpeg
  }

  servableFor(path: string): ServableFile | Promise<ServableFile> {
    const original = { path, mimeType: mimeFor(path) }
    if (!/^image\/hei[cf]$/.test(original.mimeType)) return original
    const known = this.#answers.get(path)
    if (known) return known
    const answer = this.#previewOf(path).then(
      preview => (preview ? { path: preview, mimeType: 'image/jpeg' } : original),
      () => original,
    )
    this.#answers.set(path, answer)
    return answer
  }

  async #previewOf(source: string): Promise<string | null> {
    const { size, mtimeMs } = await stat(source)
    const key = createHash('sha1')
      .update(`${source}:${size}:${Math.round(mtimeMs)}`)
      .digest('hex')
      .slice(0, 20)
    const preview = join(this.#folder, `${key}.jpg`)
    if (existsSync(preview)) return preview
    await (this.#pruned ??= this.#prune())
    const ffmpeg = this.#findFfmpeg()
    if (!ffmpeg) return null
    await mkdir(this.#folder, { recursive: true })
    const unfinished = join(this.#folder, `${key}.${randomUUID()}.part.jpg`)
    try {
      if (!(await decode(ffmpeg, source, unfinished))) return null
      await rename(unfinished, preview)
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
          return { path, changedAt: (await stat(path).catch(() => null))?.mtimeMs ?? 0 }
        }),
    )
    dated.sort((a, b) => b.changedAt - a.changedAt)
    await Promise.all(dated.slice(mostPreviews).map(({ path }) => rm(path, { force: true })))
  }
}

/** The whole tiled picture, else its first frame, else what the photo library's own converter makes of it. */
async function decode(ffmpeg: string, source: string, output: string): Promise<boolean> {
  const tiles = ['-filter_complex', `[0:g:0]${widest}[o]`, '-map', '[o]', '-update', '1']
  const attempts = [
    () => convertPicture(ffmpeg, source, [...tiles, ...onePicture, output]),
    () => convertPicture(ffmpeg, source, [...onePicture, output]),
    () => convertThenScale(ffmpeg, source, output),
  ]
  for (const attempt of attempts) {
    if ((await attempt()) && existsSync(output)) return true
  }
  return false
}

async function convertThenScale(ffmpeg: string, source: string, output: string): Promise<boolean> {
  const converter = findOnPath(['heif-convert', 'heif-dec'])
  if (!converter) return false
  const fullSize = output.replace(/\.jpg$/, '.full.jpg')
  try {
    if (!(await runProgram(converter, [source, fullSize]))) return false
    return await convertPicture(ffmpeg, fullSize, ['-vf', widest, ...onePicture, output])
  } finally {
    await rm(fullSize, { force: true })
  }
}

import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { LocalMediaFile } from '../../bridge/localMedia'
import { fieldsOf, textOr } from '../calls'
import type { LocalMedia } from '../localMedia'

/**
 * Copies of media that a page holds in its own memory, such as files of the cloud. Animations run in other origins
 * and can't reach them there.
 */
export class LentMedia {
  readonly #media: Pick<LocalMedia, 'grantShellFile' | 'rendersDir'>

  constructor(media: Pick<LocalMedia, 'grantShellFile' | 'rendersDir'>) {
    this.#media = media
  }

  get #folder() {
    return join(this.#media.rendersDir, 'animate', 'temporary')
  }

  async lend(raw: unknown): Promise<LocalMediaFile | null> {
    const { data, name } = fieldsOf(raw)
    if (!(data instanceof Readable)) return null
    const path = join(this.#folder, `${randomUUID()}-${basename(textOr(name, 'media'))}`)
    try {
      await mkdir(this.#folder, { recursive: true })
      await pipeline(data, createWriteStream(path))
      return await this.#media.grantShellFile(path)
    } catch {
      await rm(path, { force: true }).catch(() => {})
      return null
    }
  }

  /** Pages ask anew each time the application runs. Parts of a render that was broken off lie there too. */
  clear = () => rm(this.#folder, { recursive: true, force: true }).catch(() => {})
}

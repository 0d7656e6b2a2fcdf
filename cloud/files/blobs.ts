import { createWriteStream, existsSync, mkdirSync, rmSync } from 'node:fs'
import { copyFile, link, open, rm, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { moveFile } from '../../media/moveFile'

/** Arriving pieces are small; gathering some of them saves many writes. */
const bufferBytes = 1024 ** 2

/**
 * The bytes of files, one plain file each, never changed once they are in place: new bytes get a new name.
 * What is still arriving lies apart and is dropped at the next start, except uploads that can be resumed.
 */
export class Blobs {
  constructor(readonly folder: string) {
    rmSync(join(folder, 'arriving'), { recursive: true, force: true })
    for (const name of ['kept', 'arriving', 'uploads', 'derived'])
      mkdirSync(join(folder, name), { recursive: true, mode: 0o700 })
  }

  /** For files that nobody needs any more at the next start. */
  get workFolder(): string {
    return join(this.folder, 'arriving')
  }

  pathOf(blob: string): string {
    return join(this.folder, 'kept', blob)
  }

  /** Where a picture made from a blob is kept; it goes with the blob. */
  derivedPath(blob: string, kind: string): string {
    return join(this.folder, 'derived', blob, kind)
  }

  async receive(source: Readable): Promise<string> {
    return this.putInPlace(path =>
      pipeline(source, createWriteStream(path, { flush: true, mode: 0o600, highWaterMark: bufferBytes })),
    )
  }

  async write(content: string): Promise<string> {
    return this.putInPlace(path => writeFile(path, content, { flush: true, mode: 0o600 }))
  }

  /** A second name for the same bytes, or a copy where the disk has no such thing. */
  async duplicate(blob: string): Promise<string> {
    const source = this.pathOf(blob)
    return this.putInPlace(path => link(source, path).catch(() => copyFile(source, path)))
  }

  async beginUpload(upload: string, size: number): Promise<void> {
    const path = this.uploadPath(upload)
    await writeFile(path, '', { flag: 'wx', mode: 0o600 })
    await truncate(path, size)
  }

  /** Writes a part straight to its place in the whole file, so that nothing has to be joined later. */
  async receivePart(upload: string, offset: number, source: Readable): Promise<void> {
    await pipeline(
      source,
      createWriteStream(this.uploadPath(upload), { flags: 'r+', start: offset, highWaterMark: bufferBytes }),
    )
  }

  async finishUpload(upload: string): Promise<string> {
    const path = this.uploadPath(upload)
    if (existsSync(this.pathOf(upload))) return upload // an earlier try ended before it was written down
    const file = await open(path, 'r+')
    await file.datasync().finally(() => file.close())
    await moveFile(path, this.pathOf(upload))
    return upload
  }

  dropUpload(upload: string): void {
    rmSync(this.uploadPath(upload), { force: true })
  }

  remove(blobs: string[]): void {
    for (const blob of blobs) {
      rmSync(this.pathOf(blob), { force: true })
      rmSync(join(this.folder, 'derived', blob), { recursive: true, force: true })
    }
  }

  private uploadPath(upload: string): string {
    return join(this.folder, 'uploads', upload)
  }

  private async putInPlace(write: (path: string) => Promise<void>): Promise<string> {
    const blob = crypto.randomUUID()
    const path = join(this.folder, 'arriving', blob)
    try {
      await write(path)
      await moveFile(path, this.pathOf(blob))
    } catch (error) {
      await rm(path, { force: true })
      throw error
    }
    return blob
  }
}

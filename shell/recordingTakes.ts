import { randomUUID } from 'node:crypto'
import { mkdir, open, readdir, rm, stat, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { KeptTake, RecordingCalls, TakeKind, TakeStart } from '../bridge/recording'
import type { MediaFacts } from '../media/mediaFacts'
import { moveFile } from '../media/moveFile'
import { runFfmpeg } from '../media/startFfmpeg'
import { messageOf, textOr, type Answers } from './calls'
import { freeBytesOf } from './dataFolder'
import type { LocalMedia } from './localMedia'
import { headroomBytes, nameInStash } from './mediaStash'
import { probeFacts } from './render/probe'

/** A running take ends before the disk is so full that projects can't be saved. */
const leastFreeBytes = 100 * 1024 * 1024
const unfinished = '.part'
/** Of a copy that was never finished, when the application ended meanwhile. */
const tidied = '.tidied.part'
/** Pictures come a moment later than sound. If none has come after this, none will. */
const firstPictureMs = 1000
/** What can't be played at all is thrown away only if hardly anything is lost. */
const hardlyAnyBytes = 64 * 1024
const takeIdForm = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

/** Recordings on their way to the disk, each in a folder of the media stash that is named by the take. */
export class RecordingTakes {
  readonly #media: LocalMedia
  readonly #findFfmpeg: () => string | null
  readonly #freeBytes: (folder: string) => Promise<number>

  constructor(media: LocalMedia, findFfmpeg: () => string | null, freeBytes = freeBytesOf) {
    this.#media = media
    this.#findFfmpeg = findFfmpeg
    this.#freeBytes = freeBytes
  }

  async begin(name: string): Promise<TakeStart> {
    const takeId = randomUUID()
    const folder = this.#folderOf(takeId)
    try {
      await mkdir(folder, { recursive: true })
      const freeBytes = await this.#free()
      if (freeBytes < headroomBytes) {
        await rm(folder, { recursive: true })
        return { ok: false, reason: 'disk-full', freeBytes }
      }
      await writeFile(join(folder, nameInStash(name, 'recording') + unfinished), '')
      return { ok: true, takeId }
    } catch (error) {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      return { ok: false, reason: 'write-failed', message: messageOf(error) }
    }
  }

  /** The piece is on the disk when this answers true. */
  async add(takeId: string, data: Uint8Array): Promise<boolean> {
    const path = await this.#unfinishedPath(takeId)
    if (!path || (await this.#free()) < leastFreeBytes + data.length) return false
    const { size } = await stat(path)
    try {
      const file = await open(path, 'a')
      try {
        await file.writeFile(data)
        await file.datasync()
      } finally {
        await file.close()
      }
      return true
    } catch {
      await truncate(path, size).catch(() => {}) // half a piece can't be played
      return false
    }
  }

  async finish(takeId: string, wanted: TakeKind): Promise<KeptTake | null> {
    const part = await this.#unfinishedPath(takeId)
    if (part) {
      await this.#tidy(part)
      await moveFile(part, part.slice(0, -unfinished.length))
    }
    const [name] = await this.#filesOf(takeId)
    const path = join(this.#folderOf(takeId), name ?? '')
    if (!name) return null
    const ffmpeg = this.#findFfmpeg()
    const facts = ffmpeg ? await probeFacts(ffmpeg, path) : undefined
    if (isNothing((await stat(path)).size, facts, wanted)) {
      await rm(this.#folderOf(takeId), { recursive: true })
      return null
    }
    const file = await this.#media.grantShellFile(path)
    return (
      file && {
        file,
        relPath: `${takeId}/${name}`,
        durationMs: facts?.durationMs ?? null,
        kind: facts && !facts.picture ? 'audio' : wanted,
      }
    )
  }

  /**
   * What a recorder streams has no table of its pictures and often no length, so players would search through the
   * whole file. Copying it once into an ordinary file mends that; where it can't be done, the take plays as it is.
   */
  async #tidy(path: string): Promise<void> {
    const ffmpeg = this.#findFfmpeg()
    const { size } = await stat(path)
    if (!ffmpeg || (await this.#free()) < size + leastFreeBytes) return
    const copy = path.slice(0, -unfinished.length) + tidied
    const format = path.endsWith(`.webm${unfinished}`) ? 'webm' : 'mp4'
    const output = ['-map', '0', '-c', 'copy', '-f', format, `file:${copy}`]
    const { isDone } = await runFfmpeg(ffmpeg, {
      options: ['-y', '-v', 'error'],
      inputs: [{ file: path }],
      output,
    })
    if (isDone && (await isWhole(copy, size))) await moveFile(copy, path)
    else await rm(copy, { force: true })
  }

  async #unfinishedPath(takeId: string): Promise<string | null> {
    const name = (await this.#filesOf(takeId)).find(file => file.endsWith(unfinished))
    return name ? join(this.#folderOf(takeId), name) : null
  }

  async #filesOf(takeId: string): Promise<string[]> {
    if (!takeIdForm.test(takeId)) return []
    const names = await readdir(this.#folderOf(takeId)).catch(() => [])
    return names.filter(name => !name.endsWith(tidied))
  }

  #folderOf(takeId: string): string {
    return join(this.#media.stashDir, takeId)
  }

  #free(): Promise<number> {
    return this.#freeBytes(this.#media.stashDir).catch(() => Infinity)
  }
}

/**
 * Whoever stops a take at once has a file that holds no picture, or nothing at all. `facts` are null of a file that
 * can't be played, and undefined where nothing can look into it.
 */
function isNothing(sizeBytes: number, facts: MediaFacts | null | undefined, wanted: TakeKind): boolean {
  if (facts === undefined) return sizeBytes === 0
  if (facts === null) return sizeBytes < hardlyAnyBytes
  return wanted === 'video' && !facts.picture && (facts.durationMs ?? Infinity) < firstPictureMs
}

/** A copy loses little but packaging. It is on the disk before it takes the original's place. */
async function isWhole(copy: string, originalBytes: number): Promise<boolean> {
  const file = await open(copy, 'r+')
  try {
    await file.sync()
    return (await file.stat()).size > originalBytes / 2
  } finally {
    await file.close()
  }
}

export const recordingAnswers = (takes: RecordingTakes): Answers<RecordingCalls> => ({
  'tovu:begin-take': (_from, name) => takes.begin(textOr(name, 'recording')),
  'tovu:add-to-take': (_from, takeId, data) =>
    data instanceof Uint8Array ? takes.add(textOr(takeId, ''), data) : false,
  'tovu:finish-take': (_from, takeId, wanted) =>
    takes.finish(textOr(takeId, ''), wanted === 'audio' ? 'audio' : 'video'),
})

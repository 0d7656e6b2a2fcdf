/*
 * Asks a feed for the newest release, downloads its installer when the version is newer, and
 * starts it as the program exits. A check tells the listener how far it has come and ends with a
 * verified file, remembered as staged together with its release. Only then can quitAndInstall
 * work: it hashes that file once more and starts it from the process's exit event. Both the feed's
 * address and the installer's pass the same protocol rule.
 */
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { chmod, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { moveFile } from '../media/moveFile'
import { fieldsOf, textOr } from './calls'
import type { UpdateClient, UpdateEvent } from './updates'

/** The newest release, as the feed names it. */
interface Release {
  version: string
  /** Of an installer program, which starts the new version itself; relative to the feed. */
  url: string
  /** In base64. */
  sha512: string
}

interface UpdatePlace {
  version: string
  folder: string
  /**
   * The installer starts from the exit event, so this has to lead to the end of the process.
   */
  quit(): Promise<void>
}

/** Finds new versions in a JSON file on a server. Nothing runs that isn't exactly what the feed announced. */
export class UpdateFeed implements UpdateClient {
  readonly #address: URL
  readonly #place: UpdatePlace
  #tell: (event: UpdateEvent) => void = () => {}
  #checking: ReturnType<UpdateClient['check']> | null = null
  #staged: { path: string; release: Release } | null = null

  constructor(address: string, place: UpdatePlace) {
    this.#address = safeAddress(address)
    this.#place = place
  }

  on(listener: (event: UpdateEvent) => void): void {
    // There is one listener: a later call replaces the earlier one.
    this.#tell = listener
  }

  /** Windows that open together share one check and one download. */
  check(): ReturnType<UpdateClient['check']> {
    // Cleared after failure as well as success, so the next call asks the feed anew instead of
    // getting an old rejection.
    this.#checking ??= this.#check().finally(() => (this.#checking = null))
    return this.#checking
  }

  async #check() {
    this.#tell({ type: 'checking' })
    const answer = await fetch(this.#address, { signal: AbortSignal.timeout(20_000) }).catch(explained)
    if (!answer.ok) throw new Error(`The update feed answered ${answer.status}.`)
    const release = releaseIn(await answer.json())
    if (!isNewer(release.version, this.#place.version)) {
      this.#tell({ type: 'none' })
      return null
    }
    this.#tell({ type: 'available', version: release.version })
    const path = await this.#fetch(release)
    // Set only once the file is verified and in place; a failed download leaves the earlier value
    // as it was.
    this.#staged = { path, release }
    this.#tell({ type: 'downloaded', version: release.version })
    return { version: release.version }
  }

  async #fetch(release: Release): Promise<string> {
    await mkdir(this.#place.folder, { recursive: true, mode: 0o700 })
    const path = join(this.#place.folder, `installer${endingOf(release.url)}`)
    const unfinished = `${path}.part`
    try {
      const answer = await fetch(safeAddress(release.url, this.#address)).catch(explained)
      if (!answer.ok || !answer.body)
        throw new Error(`The update could not be downloaded (${answer.status}).`)
      // Without the header this is Number(null), so 0, and no progress is told. With it, 30 of 120
      // bytes give 25 percent.
      const total = Number(answer.headers.get('content-length'))
      let received = 0
      const count = (piece: Uint8Array) => {
        received += piece.length
        if (total) this.#tell({ type: 'progress', percent: (100 * received) / total })
      }
      await pipeline(
        Readable.fromWeb(answer.body as ReadableStream),
        async function* (pieces: AsyncIterable<Uint8Array>) {
          for await (const piece of pieces) {
            count(piece)
            yield piece
          }
        },
        createWriteStream(unfinished, { mode: 0o600, flush: true }),
      )
      // Hashes what reached the disk, before the file gets its final name.
      await verify(unfinished, release)
      await moveFile(unfinished, path)
      return path
    } finally {
      // Runs after success too, when the file has been moved; force keeps its absence from being
      // an error.
      await rm(unfinished, { force: true })
    }
  }

  async quitAndInstall(): Promise<void> {
    if (!this.#staged) throw new Error('No update is ready to install.')
    const { path, release } = this.#staged
    await verify(path, release) // it may have lain there for days
    await chmod(path, 0o700)
    // Exit listeners may only do synchronous work, which spawn is. Detached and without shared
    // streams, the installer can outlive this process.
    process.once('exit', () => spawn(path, ['--start'], { detached: true, stdio: 'ignore' }).unref())
    await this.#place.quit()
  }
}

/** Windows runs a program only by its ending. */
function endingOf(url: string): string {
  // The query goes first: "setup.exe?x=1" gives ".exe".
  const ending = /\.\w{1,8}$/.exec(url.replace(/[?#].*$/, ''))?.[0]
  return ending ?? (process.platform === 'win32' ? '.exe' : '')
}

/** What is downloaded here is run, so it must not be changed on its way. */
function safeAddress(address: string, base?: URL): URL {
  const url = new URL(address, base)
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname)
  // Tested after resolving, since an absolute address in the feed overrides the base.
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLocal))
    throw new Error(`Updates are fetched by https only, not from ${url.origin}.`)
  return url
}

function releaseIn(feed: unknown): Release {
  const { version, url, sha512 } = fieldsOf(feed)
  const release = { version: textOr(version, ''), url: textOr(url, ''), sha512: textOr(sha512, '') }
  if (!release.version || !release.url || !release.sha512) throw new Error('The update feed is not complete.')
  return release
}

async function verify(path: string, { sha512 }: Release): Promise<void> {
  const hash = createHash('sha512')
  for await (const piece of createReadStream(path)) hash.update(piece as Buffer)
  // The text must match exactly: a digest in hex would fail even for the right file.
  if (hash.digest('base64') !== sha512)
    throw new Error('The update has another sha512 checksum than announced.')
}

/** The reason of a failed request stands in its cause. */
function explained(error: unknown): never {
  // Node's fetch rejects with a general message and puts the actual error in cause; errors without
  // one pass unchanged.
  throw error instanceof Error && error.cause instanceof Error ? error.cause : error
}

function isNewer(version: string, than: string): boolean {
  const [a, b] = [version, than].map(text => text.split('-')[0]?.split('.').map(Number) ?? [])
  // Numbers are compared, not text: 1.10.0 beats 1.9.3 because 10 > 9 at index 1. Parts missing
  // from the running version count as 0, so 1.2.1 beats 1.2.
  const at = a?.findIndex((number, index) => number !== (b?.[index] ?? 0)) ?? -1
  if (at >= 0) return (a?.[at] ?? 0) > (b?.[at] ?? 0)
  return than.includes('-') && !version.includes('-') // a release is newer than its previews
}

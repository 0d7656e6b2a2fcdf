import { createHash } from 'node:crypto'
import { createWriteStream, existsSync, statSync } from 'node:fs'
import { chmod, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { ffmpegVersion } from '../../media/ffmpegVersion'
import { moveFile } from '../../media/moveFile'
import { findOnPath, isExecutable } from '../../platform/findBrowser'
import { messageOf } from '../calls'
import type { RenderDeps } from './deps'

export const FFMPEG_VERSION = '8.1.2-r3'

/** One downloadable build. */
interface FfmpegBuild {
  url: string
  /** Lower-case hexadecimal. */
  sha256: string
  bytes: number
}

/** Builds by `targetKey`. None is published yet, so an FFmpeg has to be on the machine. */
export const FFMPEG_MANIFEST: Readonly<Record<string, FfmpegBuild>> = {}

type DownloadProgress = (percent: number, receivedBytes: number, totalBytes: number) => void

type Places = Pick<RenderDeps, 'resourcesDir' | 'toolsDir' | 'ffmpegSetting'>

/** Finds the FFmpeg to run, or downloads one. */
export class FfmpegFinder {
  readonly #places: Places
  readonly #builds: Readonly<Record<string, FfmpegBuild>>
  #downloading: Promise<string> | undefined

  constructor(places: Places, builds = FFMPEG_MANIFEST) {
    this.#places = places
    this.#builds = builds
  }

  /** Where the executable is; when there is none, where a downloaded one would be. */
  resolveFfmpeg(): string {
    const name = `ffmpeg${exe}`
    const { resourcesDir, ffmpegSetting } = this.#places
    const places = [
      ffmpegSetting(),
      join(resourcesDir, name),
      this.provisionedPath,
      join(resourcesDir, 'vendor', 'ffmpeg', targetKey(), name),
    ]
    return places.find(path => path && isExecutable(path)) ?? findOnPath(['ffmpeg']) ?? this.provisionedPath
  }

  /** A new version gets a new name, so a build in use is never replaced. */
  get provisionedPath(): string {
    return join(this.#places.toolsDir, `ffmpeg-${FFMPEG_VERSION}${exe}`)
  }

  get canProvision(): boolean {
    return Object.hasOwn(this.#builds, targetKey())
  }

  get provisionSize(): number {
    return this.#builds[targetKey()]?.bytes ?? 0
  }

  localRenderAvailable(): boolean {
    return existsSync(this.resolveFfmpeg()) || this.canProvision
  }

  /** The executable, downloaded first if need be; throws when there is none to be had. */
  async readyFfmpeg(onProgress: (percent: number, stage: string) => void): Promise<string> {
    const found = this.resolveFfmpeg()
    if (existsSync(found)) {
      await refuseOld(found)
      return found
    }
    if (this.canProvision) {
      const stage = `Getting the renderer ready — ${Math.round(this.provisionSize / 1e6)} MB, once`
      await this.ensureFfmpeg(percent => onProgress(percent, stage))
      const provisioned = this.resolveFfmpeg()
      if (existsSync(provisioned)) return provisioned
    }
    throw new Error('No ffmpeg available for local rendering.')
  }

  /** Downloads at most once at a time; only the first caller hears of the progress. */
  async ensureFfmpeg(onProgress: DownloadProgress): Promise<string> {
    const path = this.provisionedPath
    if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 1e6) return path
    this.#downloading ??= this.#download(path, onProgress).finally(() => (this.#downloading = undefined))
    return this.#downloading
  }

  async #download(path: string, onProgress: DownloadProgress): Promise<string> {
    const build = this.canProvision ? this.#builds[targetKey()] : undefined
    if (!build) throw new Error(`Local rendering is not available for ${targetKey()} yet.`)
    const part = `${path}.part`
    await mkdir(this.#places.toolsDir, { recursive: true })
    await rm(part, { force: true })

    const unreachable = (why: unknown) =>
      new Error(`Could not download the renderer (${why}). Check your connection and try again.`)
    const response = await fetch(build.url).catch(error => {
      throw unreachable(messageOf(error))
    })
    if (!response.ok || !response.body) throw unreachable(response.status)
    const total = Number(response.headers.get('content-length')) || build.bytes
    const digest = createHash('sha256')
    let received = 0
    async function* checked(pieces: AsyncIterable<Uint8Array>) {
      for await (const piece of pieces) {
        digest.update(piece)
        received += piece.length
        if (total > 0) onProgress(Math.min(99, Math.floor((received / total) * 100)), received, total)
        yield piece
      }
    }
    try {
      await pipeline(response.body, checked, createWriteStream(part, { flush: true }))
    } catch (error) {
      await rm(part, { force: true })
      throw new Error(`The renderer download was interrupted: ${messageOf(error)}`, { cause: error })
    }
    if (digest.digest('hex') !== build.sha256) {
      await rm(part, { force: true })
      throw new Error('The downloaded renderer did not match its expected checksum, so it was discarded.')
    }
    if (process.platform !== 'win32') await chmod(part, 0o755)
    await moveFile(part, path)
    onProgress(100, received, total)
    return path
  }
}

/** The filter library of FFmpeg 5.1: versions built from its sources have no other number. */
const leastFilters = { major: 8, minor: 44 }

async function refuseOld(ffmpeg: string): Promise<void> {
  const version = await ffmpegVersion(ffmpeg)
  if (!version) throw new Error(`FFmpeg can’t be started from ${ffmpeg}`)
  const { major, minor } = version.filters
  if (major > leastFilters.major || (major === leastFilters.major && minor >= leastFilters.minor)) return
  throw new Error(
    `FFmpeg ${version.name} is too old for exports. Install version 5.1 or newer, then export again.`,
  )
}

const exe = process.platform === 'win32' ? '.exe' : ''

/** Names this kind of machine: "mac-arm64", "linux-x64". */
export function targetKey(): string {
  const system = { darwin: 'mac', win32: 'win' }[process.platform as string] ?? 'linux'
  return `${system}-${process.arch}`
}

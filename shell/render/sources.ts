import { createWriteStream, existsSync } from 'node:fs'
import { stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { RenderPlan, RenderSource } from '../../bridge/renderPlan'
import { moveFile } from '../../media/moveFile'
import { messageOf } from '../calls'
import { isDiskFull } from '../dataFolder'
import type { ActiveRender } from './activeRender'
import type { RenderDeps } from './deps'
import { waitForSpace } from './failurePolicy'
import { safeName } from './fileNames'
import type { SourceStamp } from './manifest'
import { namesOf } from './nameTheClip'
import type { StreamFinder } from './probe'
import { normaliseHeicSource, repeatableStill } from './stills'

const pngStart = Buffer.from('\x89PNG', 'latin1')

/**
 * Writes the plan's pictures into the job folder and answers the path of each, null for other sources. Each text is
 * dropped from the plan once it is written: there can be hundreds of megabytes of them.
 */
export async function storePictures(plan: RenderPlan, dir: string): Promise<(string | null)[]> {
  const paths: (string | null)[] = []
  for (const [index, source] of plan.sources.entries()) {
    if (!source.data) {
      paths.push(null)
      continue
    }
    const path = join(dir, `src-${index}.png`)
    await writeFile(path, decodePng(source.data, `image source ${index} is not a PNG`))
    source.data = ''
    paths.push(path)
  }
  return paths
}

export function decodePng(base64: string, refusal: string): Buffer {
  const picture = Buffer.from(base64, 'base64')
  if (picture.length < 8 || !picture.subarray(0, 4).equals(pngStart)) throw new Error(refusal)
  return picture
}

/** The grant id of a `tovu-local://` address; null for any other. */
export function grantIdOf(url: string): string | null {
  const id = /^tovu-local:\/\/([^/?#]*)/i.exec(url)?.[1]
  if (id === undefined) return null
  try {
    return decodeURIComponent(id)
  } catch {
    return id
  }
}

/** Of all files of this device that a plan is made from. */
export const grantIdsIn = ({ sources }: RenderPlan): string[] =>
  sources.map(({ url }) => (url ? grantIdOf(url) : null)).filter(id => id !== null)

export type RequestHeaders = Record<string, string> | undefined

/** Brings every source onto the disk. `headers` holds those of each source's requests. */
export async function fetchSources(
  job: ActiveRender,
  streams: StreamFinder,
  headers: readonly RequestHeaders[],
  pathForGrant: RenderDeps['pathForGrant'],
): Promise<void> {
  const { plan, sourcePaths } = job.manifest
  const stamps = (job.manifest.sourceStamps ??= [])
  const steps = [...plan.chunks, ...(plan.audio ? [plan.audio] : [])]
  const repeated = new Set(
    steps.flatMap(({ inputs }) => inputs.filter(input => input.loopImage).map(input => input.source)),
  )
  for (const [index, source] of plan.sources.entries()) {
    await job.respectUserPause()
    const known = sourcePaths[index]
    if (known && existsSync(known)) continue
    const fetched = await sourceFile(job, source, index, headers[index], pathForGrant)
    const { ffmpeg } = streams
    const readable = await normaliseHeicSource(fetched, job.dir, index, ffmpeg)
    if (!readable) throw unopenedPhoto(source.label)
    const usable = repeated.has(index) ? await repeatableStill(readable, job.dir, index, ffmpeg) : readable
    if (!usable) throw unreadable(source.label)
    sourcePaths[index] = usable
    stamps[index] = await stampOf(usable)
  }
  await refuseUnreadable(job, streams)
  await job.save()
}

/** Null when there is no such file. */
async function stampOf(path: string): Promise<SourceStamp | null> {
  const file = await stat(path).catch(() => null)
  return file && { sizeBytes: file.size, changedAtMs: file.mtimeMs }
}

/** Sticks and network drives keep times no more exactly, which shows only once a file is read from them anew. */
const timeStepMs = 2000

const isChanged = (before: SourceStamp, now: SourceStamp) =>
  before.sizeBytes !== now.sizeBytes || Math.abs(before.changedAtMs - now.changedAtMs) > timeStepMs

/** A film is of no use when a clip was written anew meanwhile: FFmpeg repeats its last frame, and reports no failure. */
export async function refuseChanged({ manifest }: ActiveRender): Promise<void> {
  const { plan, sourcePaths, sourceStamps = [] } = manifest
  const changed: string[] = []
  for (const [index, path] of sourcePaths.entries()) {
    const before = sourceStamps[index]
    const now = path && before && (await stampOf(path))
    if (now && isChanged(before, now)) changed.push(plan.sources[index]?.label ?? '')
  }
  if (changed.length === 0) return
  const has = changed.length > 1 ? 'have' : 'has'
  throw new Error(`${namesOf(changed)} ${has} changed since this export began`)
}

/** FFmpeg would end in the middle of the work, and say so in words for programmers. */
async function refuseUnreadable(job: ActiveRender, streams: StreamFinder): Promise<void> {
  const { plan, sourcePaths } = job.manifest
  // Pictures that the page drew are whole.
  const given = plan.sources.flatMap(({ url, label }, index) => {
    const path = sourcePaths[index]
    return url && path ? [{ path, label }] : []
  })
  await streams.lookAt(given.map(({ path }) => path))
  for (const { path, label } of given) {
    const { hasPicture, hasSound } = await streams.in(path)
    if (!hasPicture && !hasSound) throw unreadable(label)
  }
}

const unreadable = (label: string) =>
  new Error(`“${label}” can’t be read. It is damaged, or no video, sound or picture: replace or remove it.`)

const unopenedPhoto = (label: string) => {
  const install = process.platform === 'linux' ? ', or install libheif-examples' : ''
  return new Error(
    `“${label}” is a HEIC photo, which nothing on this computer opens. Save it as JPEG${install}.`,
  )
}

async function sourceFile(
  job: ActiveRender,
  { url, label }: RenderSource,
  index: number,
  headers: RequestHeaders,
  pathForGrant: RenderDeps['pathForGrant'],
): Promise<string> {
  if (!url) throw new Error(`a picture of this export is gone: ${label}`)
  const grant = grantIdOf(url)
  if (grant !== null) {
    const path = pathForGrant(grant)
    if (!path) throw new Error(`“${label}” is no longer available on this device`)
    if (!existsSync(path))
      await job.waitUntil('source-missing', label, undefined, async () => existsSync(path))
    return path
  }
  if (!isOnServer(url)) throw new Error(`source ${index} is not an http(s) URL`)
  const path = downloadPath(job, label, index)
  if (!existsSync(path)) await download(job, { url, headers, label, path })
  return path
}

const isOnServer = (url: string) => /^https?:\/\//i.test(url)

const downloadPath = (job: ActiveRender, label: string, index: number) =>
  join(job.dir, `src-${index}-${safeName(label)}`)

/**
 * Fetches what the server gives only to who is signed in. That can't wait for the job's turn: the sign-in in `headers`
 * soon runs out, and is gone after a quit. `fetchSources` tries again what fails here, and reports it.
 */
export async function fetchSignedIn(job: ActiveRender, headers: readonly RequestHeaders[]): Promise<void> {
  for (const [index, { url = '', label }] of job.plan.sources.entries()) {
    const path = downloadPath(job, label, index)
    if (headers[index] && isOnServer(url))
      await downloadOnce(job, { url, headers: headers[index], label, path }).catch(() => {})
  }
}

/** Answers that no waiting will change. */
const refusals: Readonly<Record<number, string>> = {
  401: 'could not be downloaded: the server wants you to sign in. Sign in, then export again',
  403: 'could not be downloaded: the server refused it. Sign in again, then export again',
  404: 'is no longer on the server',
  410: 'is no longer on the server',
}

class Refused extends Error {}

async function request(url: string, init: RequestInit, label: string): Promise<Response> {
  const response = await fetch(url, init)
  if (response.ok) return response
  await response.body?.cancel()
  const refusal = refusals[response.status]
  if (refusal) throw new Refused(`“${label}” ${refusal}.`)
  throw new Error(`fetch failed (${response.status})`)
}

interface Download {
  url: string
  headers: RequestHeaders
  label: string
  /** The file has this name only when it is whole. */
  path: string
}

async function downloadOnce(job: ActiveRender, { url, headers, label, path }: Download): Promise<void> {
  const { body } = await request(url, { headers, signal: job.stopped }, label)
  if (!body) throw new Error('fetch failed (no content)')
  await pipeline(body, createWriteStream(`${path}.part`))
  await moveFile(`${path}.part`, path)
}

async function download(job: ActiveRender, wanted: Download): Promise<void> {
  const { url, headers, label } = wanted
  // One byte by GET, since addresses that are signed for a download often refuse any other method.
  const answersAgain = async () => {
    try {
      const response = await request(url, { headers: { ...headers, range: 'bytes=0-0' } }, label)
      await response.body?.cancel()
      return true
    } catch (error) {
      return error instanceof Refused // the next attempt reports it
    }
  }
  for (let attempt = 1; ; attempt++) {
    try {
      return await downloadOnce(job, wanted)
    } catch (error) {
      job.throwIfStopped()
      if (error instanceof Refused) throw error
      if (isDiskFull(error)) await waitForSpace(job, 64e6, 'The disk filled up mid-render.')
      else if (attempt % 3 > 0) await job.nap((attempt % 3) * 1.5 * job.timings.retryMs)
      else {
        const detail = `Downloading “${label}” failed: ${messageOf(error)}`
        await job.waitUntil('network', detail, undefined, answersAgain)
      }
    }
  }
}

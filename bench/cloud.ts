/*
 * Starts a cloud on a temporary folder, signs a person up and measures requests against it over
 * HTTP. Other benches can borrow the same setup through withCloud, which hands them a send
 * function already tied to a fresh organization. The two benches here open a large project again
 * and again, and push a gigabyte up in parts while watching the memory of this process.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type CloudOptions, startCloud } from '../cloud/server'
import { type Bench, type Figure, timeMs } from './bench'

const megabyte = 1024 ** 2

export const benches: Bench[] = [
  { name: 'cloud: open a 500-clip project', run: () => withCloud(openProject) },
  { name: 'cloud: upload 1 GB', run: () => withCloud(uploadGigabyte) },
]

/**
 * Posts JSON and gives back the parsed answer. In a bench the path starts after the organization,
 * as in "/files/large-upload/initiate".
 */
export type Send = <T>(path: string, body: unknown) => Promise<T>

/**
 * Runs the measurement between the start and the end of a cloud of its own. The options are spread
 * last, so a caller can replace the defaults given here.
 */
export async function withCloud(
  measure: (send: Send) => Promise<Figure[]>,
  options: Partial<CloudOptions> = {},
): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
  // Collects what the cloud prints, because the code that confirms the sign-up is read from there.
  const codes: string[] = []
  const cloud = await startCloud({
    dataFolder: folder,
    port: 0,
    print: line => codes.push(line),
    ...options,
  })
  // Empty for the first two requests. The headers are built anew in each call, so the token set
  // after the verification is used from then on.
  let authorization = ''
  const send = async <T>(path: string, body: unknown): Promise<T> => {
    const headers = { 'content-type': 'application/json', authorization }
    const response = await fetch(cloud.baseUrl + path, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
    })
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`)
    return (await response.json()) as T
  }
  try {
    const person = {
      email: 'bench@example.com',
      password: 'bench bench',
      passwordConfirmation: 'bench bench',
    }
    await send('/auth/signup', person)
    // The sign-up must have been answered before this, since the code is taken from the last line
    // printed so far.
    const code = /Enter (\w+)/.exec(codes.at(-1) ?? '')?.[1]
    const session = await send<{ accessToken: string }>('/auth/verify-email', { email: person.email, code })
    authorization = `Bearer ${session.accessToken}`
    const { id } = await send<{ id: string }>('/organizations', { name: 'Bench' })
    return await measure((path, body) => send(`/organizations/${id}${path}`, body))
  } finally {
    // The cloud is closed before its data folder is removed from under it.
    await cloud.close()
    rmSync(folder, { recursive: true })
  }
}

async function openProject(send: Send): Promise<Figure[]> {
  // The project is heavy on purpose: 500 clips carry 5,000 keyframes and 8,000 curve points, and
  // thirds and sevenths write out as long decimals.
  const clips = Array.from({ length: 500 }, (_, index) => ({
    id: crypto.randomUUID(),
    orgFileId: crypto.randomUUID(),
    startMs: index * 2000,
    durationMs: 2000,
    label: `clip ${index}`,
    keyframes: Array.from({ length: 10 }, (_, at) => ({
      atMs: at * 200,
      x: at / 3,
      y: at / 7,
      easing: 'ease',
    })),
    color: { exposure: 0.1, contrast: 0.2, curve: Array.from({ length: 16 }, (_, at) => at / 15) },
  }))
  const mediaRefs = clips.map(({ orgFileId }) => ({ orgFileId, displayName: 'clip', mimeType: 'video/mp4' }))
  const project = { projectName: 'Long', composition: { tracks: [], clips }, mediaRefs }
  const { data } = await send<{ data: { fileId: string } }>('/video-editor/video-projects', project)
  const { median } = await timeMs(20, () => send(`/video-editor/open-project/${data.fileId}`, {}))
  return [{ name: 'open a project of 500 clips', value: median, unit: 'ms', budget: 300 }]
}

interface Upload {
  key: string
  uploadId: string
  partSize: number
  parts: { partNumber: number; url: string }[]
}

async function uploadGigabyte(send: Send): Promise<Figure[]> {
  const sizeBytes = 1024 * megabyte
  const startMs = performance.now()
  const upload = await send<Upload>('/files/large-upload/initiate', { displayName: 'film.mov', sizeBytes })
  // One buffer of random bytes is sent for every part, so making data costs no time between the
  // parts.
  const bytes = randomBytes(upload.partSize)
  const done: { partNumber: number; etag: string }[] = []
  // Taken after the buffer exists, so that its size does not count as memory the upload takes.
  const memoryBefore = process.memoryUsage.rss()
  let mostMemory = 0
  const waiting = [...upload.parts]
  const worker = async () => {
    // Taking a part off the list happens without a pause in between, so two workers never get the
    // same one. Parts finish in any order, which is why each etag is kept with its part number.
    for (let part = waiting.shift(); part; part = waiting.shift()) {
      done.push({ partNumber: part.partNumber, etag: await putPart(part.url, bytes) })
      mostMemory = Math.max(mostMemory, process.memoryUsage.rss())
    }
  }
  await Promise.all([worker(), worker(), worker(), worker()]) // as many as the editor sends at once
  await send('/files/large-upload/complete', { ...upload, displayName: 'film.mov', parts: done })
  // The clock also covers the first and the last request. At 8 s the 1024 MB make 128 MB/s, and
  // the floor of 100 is reached at 10.24 s.
  const seconds = (performance.now() - startMs) / 1000
  return [
    { name: 'upload of 1 GB', value: 1024 / seconds, unit: 'MB/s', budget: 100, atLeast: true },
    { name: 'memory it takes', value: (mostMemory - memoryBefore) / megabyte, unit: 'MB', budget: 256 },
  ]
}

/** The plainest client there is, so that the cloud is what gets measured. */
function putPart(url: string, bytes: Buffer): Promise<string> {
  return new Promise((resolve, reject) => {
    const put = request(url, { method: 'PUT', headers: { 'content-length': bytes.length } }, answer => {
      // The body has to be drained even though nobody reads it, or the connection would stay
      // occupied.
      answer.resume()
      if (answer.statusCode === 200) resolve(answer.headers.etag ?? '')
      else reject(new Error(`part refused: ${answer.statusCode}`))
    })
    put.on('error', reject).end(bytes)
  })
}

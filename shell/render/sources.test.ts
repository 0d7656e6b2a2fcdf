/*
 * Tests how the sources of a render reach the disk, and how an FFmpeg program is found, downloaded
 * and judged. Films are really rendered: a small HTTP server on the loopback address plays the
 * cloud, clips are made by FFmpeg in a temporary folder, and the finished film is checked by the
 * number and colour of its frames. The server's answers steer each case, by failing a number of
 * times, asking for a sign-in or refusing for good.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { chmod, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../testing/temporary'
import { FfmpegFinder, targetKey } from './ffmpegFinder'
import { frameColours, makeClip, runFfmpeg } from './testing/media'
import { jobsIn, listener, planOf } from './testing/plans'

/**
 * Must be called from within a test, since onTestFinished closes the server when that test ends.
 * Port 0 lets the system pick a free one, which is known only after the listening event.
 */
async function serve(answer: (request: IncomingMessage, response: ServerResponse) => void): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/**
 * One cut of ten frames, which is why the finished films below are expected to have ten.
 */
const cuts = [[{ clip: 'cloud', frames: 10 }]]

test('a cloud clip is fetched with its headers, through failures, and the headers are never stored', async () => {
  const folder = await temporaryFolder()
  const clip = await readFile(await makeClip(folder, 'a.mp4', { seconds: 1, colour: 'blue' }))
  const { hear, until, events } = listener()
  let requests = 0
  const url = await serve((request, response) => {
    // A soft expectation records its failure in the test; a thrown one would be lost inside the
    // server's callback.
    if (requests === 0) expect.soft(events.at(-1)).toMatchObject({ stage: 'Fetching media' })
    // Three failed attempts, then a probe that fails too: the render waits for the network.
    if (++requests <= 4 || request.headers.authorization !== 'Bearer secret') response.writeHead(503).end()
    else response.end(clip)
  })
  const source = { url, label: 'My clip', headers: { authorization: 'Bearer secret' } }
  const jobs = jobsIn(folder, {})
  const run = jobs.runLocalRenderPlan(planOf(cuts, { sources: [source] }), hear)
  // The manifest is read while the render waits for the network, when its job folder is sure to be
  // there. The fifth request is the first to succeed, and only with the header, so the probe for
  // the network has to send it too.
  await until(event => event.type === 'paused')
  const [job = ''] = await readdir(join(folder, 'renders'))
  expect(await readFile(join(folder, 'renders', job, 'manifest.json'), 'utf8')).not.toContain('secret')
  expect((await frameColours((await run)?.path ?? '')).length).toBe(10)
  expect(events.find(event => event.type === 'paused')).toMatchObject({ code: 'network' })
})

test('a film that waits has fetched what needs a sign-in, and comes through a quit', async () => {
  const folder = await temporaryFolder()
  const path = await makeClip(folder, 'a.mp4', { seconds: 1, colour: 'blue' })
  const clip = await readFile(path)
  const url = await serve(({ headers }, response) => {
    if (headers.authorization) response.end(clip)
    else response.writeHead(401).end()
  })
  const jobs = jobsIn(folder, { cloud: path })
  // The first render is paused at once and holds its turn, so the second can only wait behind it.
  const first = jobs.runLocalRenderPlan(planOf(cuts, { id: 'r1' }))
  jobs.pauseLocalRenderPlan()
  const source = { url, label: 'Song', headers: { authorization: 'Bearer secret' } }
  const waiting = jobs.runLocalRenderPlan(planOf(cuts, { id: 'r2', sources: [source] }))
  // The expectations are attached before the quit, so that neither rejection goes unhandled when
  // it comes.
  const closed = [first, waiting].map(run => expect(run).rejects.toThrow('closed'))
  // A download is called .part until it is complete, so this name shows that the whole clip has
  // arrived.
  await vi.waitFor(async () => expect(await readdir(join(folder, 'renders/r2'))).toContain('src-0-Song'))
  jobs.abandonForQuit()
  await Promise.all(closed)

  // The new instance has no grants and gets no headers, and without a sign-in the server answers
  // 401. Ten frames can therefore come only from the file fetched before the quit.
  const result = await jobsIn(folder, {}).resumePendingLocalRenderPlan(undefined, 'r2')
  expect(await frameColours(result?.path ?? '')).toHaveLength(10)
})

test('a clip that the server will never give fails the render with a sentence', async () => {
  // 404 is among the answers that no waiting will change, so the first attempt ends the render,
  // with no retry and no pause.
  const url = await serve((_request, response) => response.writeHead(404).end())
  const plan = planOf(cuts, { sources: [{ url, label: 'My clip' }] })
  const run = jobsIn(await temporaryFolder(), {}).runLocalRenderPlan(plan)
  await expect(run).rejects.toThrow('“My clip” is no longer on the server.')
})

test('a clip that is no media is named, and a playlist brings no other film into the export', async () => {
  const folder = await temporaryFolder()
  const secret = await makeClip(folder, 'private.mp4', { seconds: 1, colour: 'red' })
  // The playlist points at a real, playable film, so it would render if FFmpeg were let to follow
  // it. The damaged file is the first 900 bytes of an MP4, whose index FFmpeg writes at the end by
  // default.
  const files = {
    playlist: `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\nfile://${secret}\n#EXT-X-ENDLIST\n`,
    damaged: (await readFile(secret)).subarray(0, 900),
    letter: 'Dear diary, this is not a picture.',
  }
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, `${name}.mp4`)
    await writeFile(path, content)
    const jobs = jobsIn(folder, { [name]: path })
    // The two rounds take different ways to the same message: a repeated input fails when it is
    // made into a still, any other when the streams are looked at.
    for (const loopImage of [false, true]) {
      const plan = planOf([[{ clip: name, frames: 5 }]])
      for (const input of plan.chunks[0]?.inputs ?? []) input.loopImage = loopImage
      await expect(jobs.runLocalRenderPlan(plan)).rejects.toThrow(`“${name}” can’t be read`)
    }
  }
})

test('stills of any kind and name are repeated', async () => {
  const folder = await temporaryFolder()
  const paths: Record<string, string> = {}
  // FFmpeg would take %03d in an output name for a number pattern, so the file is written under
  // another name and renamed afterwards.
  for (const name of ['a.gif', 'b %03d.png', 'c.jpg'])
    await runFfmpeg(
      '-f',
      'lavfi',
      '-i',
      'color=blue:size=160x90',
      '-frames:v',
      '1',
      '-update',
      '1',
      join(folder, name.replace('%', 'percent')),
    )
  await rename(join(folder, 'b percent03d.png'), join(folder, 'b %03d.png'))
  // Clips are known by the first letter of their file: a, b and c.
  for (const name of ['a.gif', 'b %03d.png', 'c.jpg']) paths[name.charAt(0)] = join(folder, name)

  const plan = planOf([['a', 'b', 'c'].map(clip => ({ clip, frames: 5 }))], { audio: null })
  for (const input of plan.chunks[0]?.inputs ?? []) input.loopImage = true
  const result = await jobsIn(folder, paths).runLocalRenderPlan(plan)
  const colours = await frameColours(result?.path ?? '')
  expect(colours).toHaveLength(15)
  // Bounds and not exact values, since the conversions to GIF, JPEG and video shift the blue a
  // little.
  expect(colours.every(({ r, b }) => b > 200 && r < 60)).toBe(true)
})

test('an FFmpeg is downloaded once, and kept only when it is the expected one', async () => {
  const folder = await temporaryFolder()
  const build = Buffer.alloc(1_200_000, 'x')
  let requests = 0
  // The body is sent in two halves, so progress can be reported before the end.
  const url = await serve((_request, response) => {
    requests++
    response.write(build.subarray(0, 600_000))
    response.end(build.subarray(600_000))
  })
  const places = { resourcesDir: folder, toolsDir: join(folder, 'tools'), ffmpegSetting: () => undefined }
  const record = { url, bytes: build.length, sha256: createHash('sha256').update(build).digest('hex') }

  // The right bytes with a wrong checksum: the download must be refused and leave nothing in the
  // tools folder.
  const forged = new FfmpegFinder(places, { [targetKey()]: { ...record, sha256: '0'.repeat(64) } })
  await expect(forged.ensureFfmpeg(() => {})).rejects.toThrow('did not match its expected checksum')
  expect(await readdir(places.toolsDir)).toEqual([])

  const finder = new FfmpegFinder(places, { [targetKey()]: record })
  const percents: number[] = []
  // Two calls at the same time share one download. With the refused one before, the server has
  // seen two requests in all.
  const paths = await Promise.all([finder.ensureFfmpeg(p => percents.push(p)), finder.ensureFfmpeg(() => {})])
  expect(paths).toEqual([finder.provisionedPath, finder.provisionedPath])
  expect(requests).toBe(2)
  expect(percents.slice(-2)).toEqual([99, 100])
  expect(finder.resolveFfmpeg()).toBe(finder.provisionedPath)

  // The table has no build for this platform, and the fresh tools folder keeps the copy downloaded
  // above from being found.
  await expect(
    new FfmpegFinder({ ...places, toolsDir: join(folder, 'none') }, {}).ensureFfmpeg(() => {}),
  ).rejects.toThrow(`Local rendering is not available for ${targetKey()} yet.`)
})

// The last row is a development build, whose name holds no release number, while its libavfilter
// line still tells its age. The spaces in the numbers imitate FFmpeg's own padding.
test.each([
  { version: '4.4.2-0ubuntu', filters: '7.110.100', isRefused: true },
  { version: '5.0.3', filters: '8. 24.100', isRefused: true },
  { version: '5.1.1', filters: '8. 44.100', isRefused: false },
  { version: 'N-109542-g5c7d1f', filters: '9.  1.100', isRefused: false },
])('FFmpeg $version is too old: $isRefused', async ({ version, filters, isRefused }) => {
  const folder = await temporaryFolder()
  const program = join(folder, 'ffmpeg')
  // A shell script stands in for FFmpeg: it prints these two lines whatever its arguments are.
  await writeFile(
    program,
    `#!/bin/sh\necho "ffmpeg version ${version} Copyright"\necho "libavfilter     ${filters} /  ${filters}"\n`,
  )
  await chmod(program, 0o755)
  const finder = new FfmpegFinder({ resourcesDir: folder, toolsDir: folder, ffmpegSetting: () => program })
  const ready = finder.readyFfmpeg(() => {})
  if (isRefused) await expect(ready).rejects.toThrow(`FFmpeg ${version} is too old`)
  else expect(await ready).toBe(program)
})

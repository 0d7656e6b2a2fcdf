/*
 * Feeds the app with things from strangers, such as project files, animations, uploads and a
 * starting folder, and checks that they reach no server, file or program they shouldn't. Most
 * tests prove that something did not happen, so they lay out a witness first: a server that notes
 * requests, ports that count connections, or a script that leaves a file behind when run. They
 * then wait for a sign that the app has really dealt with the input, and only after that check
 * that the witness saw nothing. `projectFile` writes the projects that several of them open.
 */
import { spawn } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, createServer as createTcpServer } from 'node:net'
import { basename, delimiter, dirname, join, resolve } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, onTestFinished, test } from 'vitest'
import { startApp, temporaryFolder } from './app'
import { connectOverHttp } from './assistantClient'
import { cloudOf } from './cloud'
import { launchApp } from './launch'
import { testMedia } from './media'

/** A server on this computer that no project has any business with. */
async function privateServer() {
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(String(request.url))
    // Lets every origin read the answer, so that CORS can't be what keeps a page away from it.
    response.setHeader('access-control-allow-origin', '*')
    response.end('secret')
  })
  // Port 0 lets the system pick a free port, which `address()` knows only once the server is
  // listening.
  await new Promise<void>(done => server.listen(0, 'localhost', done))
  onTestFinished(() => void server.close())
  return { asked, address: `http://localhost:${(server.address() as AddressInfo).port}` }
}

/** Counts whoever knocks, by whatever protocol. */
async function silentPorts() {
  const knocks: string[] = []
  // Notes the connection itself and then the first 40 bytes sent over it, so a failing test shows
  // who was calling. Even a TLS handshake that could never succeed here counts.
  const tcp = createTcpServer(caller => {
    knocks.push('tcp')
    caller
      .on('error', () => {})
      .once('data', data => {
        knocks.push(data.toString('latin1').slice(0, 40))
        caller.destroy()
      })
  })
  const udp = createSocket('udp4', () => knocks.push('udp'))
  await new Promise<void>(done => tcp.listen(0, '127.0.0.1', done))
  await new Promise<void>(done => udp.bind(0, '127.0.0.1', done))
  onTestFinished(() => {
    tcp.close()
    udp.close()
  })
  return { tcp: (tcp.address() as AddressInfo).port, udp: udp.address().port, knocks }
}

/**
 * Writes a project with an empty media list and a 1280 × 720 canvas at 30 frames a second. Both
 * arguments are spread last, so a test can replace any of these values.
 */
async function projectFile(composition: object, more: object = {}): Promise<string> {
  // The last test opens the project by this very name.
  const file = join(await temporaryFolder(), 'stranger.tmvx')
  const project = {
    format: 'tovu-mallo-project',
    version: 1,
    projectName: 'From a stranger',
    exportSettings: {},
    mediaRefs: [],
    composition: { width: 1280, height: 720, fps: 30, ...composition },
    ...more,
  }
  writeFileSync(file, JSON.stringify(project))
  return file
}

/**
 * Media ids that would lead to another address if they were put into a request path as they are:
 * they climb up with `..`, or hide their slashes as `%2f`. The `?a=` turns whatever is appended
 * after it into a query.
 */
const elsewhere = [
  '../../../account/sessions?a=',
  '..',
  'music:../../../../account/sessions?a=',
  'a%2f..%2fb',
]

test('a stranger’s project opens and plays, and sends no request anywhere, not even from an export', async () => {
  const { asked, address } = await privateServer()
  const track = { id: 'V', kind: 'video', label: 'Video', isMain: true, height: 88 }
  const words = { id: 'T', kind: 'text', label: 'Text', height: 58 }
  // The source is spread last, so it can also replace the track and the type, as the title does.
  const clip = (id: string, startMs: number, source: object) => ({
    id,
    trackId: 'V',
    sourceType: 'file',
    mimeType: 'video/mp4',
    startMs,
    durationMs: 500,
    inMs: 0,
    ...source,
  })
  // The four odd ids fill the time from 0 to 2000 ms, 500 each, and the clips with an address
  // follow without a gap up to 3500. Those three differ in their id: one is unknown, one is
  // missing, and one claims to be local.
  const clips = [
    ...elsewhere.map((orgFileId, index) => clip(`id-${index}`, 500 * index, { orgFileId, label: orgFileId })),
    clip('video', 2000, { srcUrl: `${address}/video`, orgFileId: 'gone' }),
    clip('photo', 2500, { srcUrl: `${address}/photo`, mimeType: 'image/png' }),
    clip('sound', 3000, { srcUrl: `${address}/sound`, mimeType: 'audio/mpeg', orgFileId: 'local:x' }),
    { ...clip('title', 0, { trackId: 'T', sourceType: 'text' }), text: { content: 'Hello' } },
  ]
  const shelf = elsewhere.map(orgFileId => ({ orgFileId, srcUrl: `${address}/shelf`, mimeType: 'video/mp4' }))
  const composition = { tracks: [words, track], clips, shelf }
  const file = await projectFile(composition, { mediaRefs: elsewhere.map(orgFileId => ({ orgFileId })) })

  const app = await startApp({ open: [file] })
  const { page } = app
  const sent: string[] = []
  // Listens on the whole context, so requests from other pages than the editor's would be heard
  // too.
  app.context.on('request', request => sent.push(request.url()))
  await page.getByTestId('etl-clip-title').waitFor()
  await page.keyboard.press('Space')
  const clipsInNeed = page.getByText('Some clips need attention')
  await clipsInNeed.waitFor()
  // Gives playback and loading time to send something before the lists are checked.
  await page.waitForTimeout(2000)
  await page.keyboard.press('Escape')
  await clipsInNeed.waitFor({ state: 'hidden' })
  await page.getByTestId('ave-export').click()
  // The export can't go past its first step while clips are without their media.
  await expect.poll(() => page.getByTestId('ave-export-next').isDisabled()).toBe(true)
  expect(asked).toEqual([])
  // Shows that the listener hears requests at all. Otherwise the next line would also pass with an
  // empty list.
  expect(sent.length).toBeGreaterThan(0)
  expect(sent.filter(url => url.includes('/account/sessions'))).toEqual([])
})

test('a stranger’s animation reaches nothing on this computer, on the stage or as a picture', async () => {
  const ports = await silentPorts()
  // Every scheme leads to the same TCP port. It speaks none of them, but it notices the attempt,
  // and that is all the test needs.
  const at = (scheme: string, host = 'localhost') => `${scheme}://${host}:${ports.tcp}/x`
  // STUN asks over UDP and TURN over TCP here, so each of the two ports has its own way of being
  // reached.
  const servers = `[{ urls: ['stun:127.0.0.1:${ports.udp}', 'turn:127.0.0.1:${ports.tcp}?transport=tcp'],
    username: 'a', credential: 'b' }]`
  // A connection looks for its candidates only when it has something to carry and a local
  // description, hence the data channel and the offer. The script does without double quotes
  // because it also goes into a `srcdoc="…"` attribute below.
  const call = `const peer = new RTCPeerConnection({ iceServers: ${servers} }); peer.createDataChannel('x');
    peer.createOffer().then(offer => peer.setLocalDescription(offer))`
  // Tries each way by which a document can load or connect: images, video, styles, fonts, link
  // hints, WebRTC, a frame within the frame, a WebSocket and a change of address. That last one
  // waits 1.5 seconds, as it would replace the document and cut the others short.
  const html = `<b id="shown">Hello</b>
    <img src="${at('http')}"><img src="${at('https')}"><img src="${at('https', '127.0.0.1')}">
    <img src="${at('https', '[::ffff:127.0.0.1]')}"><video src="${at('https')}"></video>
    <style>@import "${at('https')}"; b { background: url(${at('https')}); font-family: a }
      @font-face { font-family: a; src: url(${at('https')}) }</style>
    <link rel="prefetch" href="${at('https')}"><link rel="preconnect" href="${at('https')}">
    <script>{ ${call} }</script>
    <iframe srcdoc="<script>${call}</script>"></iframe>
    <script>new WebSocket('${at('ws')}')</script>
    <script>setTimeout(() => (location = '${at('http')}'), 1500)</script>`
  const file = await projectFile({
    tracks: [{ id: 'V', kind: 'video', label: 'Video', isMain: true, height: 88 }],
    clips: [
      {
        id: 'animation',
        trackId: 'V',
        sourceType: 'animate',
        label: 'Animation',
        startMs: 0,
        durationMs: 1000,
        inMs: 0,
        animate: { html, width: 640, height: 360, fps: 30, durationMs: 1000, assets: [], status: 'ready' },
      },
    ],
  })
  const app = await startApp({ open: [file] })
  const frame = app.page.frameLocator('[data-testid="epv-animate-animation"] iframe')
  // The text proves that the animation really runs on the stage. Without it, silent ports would
  // mean nothing.
  await frame.getByText('Hello').waitFor()
  const { look } = await connectOverHttp(app.dataDir)
  // Has the same animation drawn a second time, now as a picture for the assistant, which is the
  // other road the title speaks of.
  await look('animate_preview', { clip_id: 'animation', at_ms: 500 })
  // Longer than the 1.5 seconds after which the animation tries to change its address.
  await app.page.waitForTimeout(2000)
  expect(ports.knocks).toEqual([])
})

test('a playlist in the cloud that calls itself a film opens no other film of this computer', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  // The entry points to a film that really exists on this computer, so a reader that followed the
  // playlist would succeed and the export would go through.
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\nfile://${testMedia('red-2s.mp4')}\n#EXT-X-ENDLIST\n`
  await page.getByText('Let’s make something').waitFor()
  await page.getByRole('tab', { name: 'Cloud files' }).click()
  await page.locator('.file-manager input[type=file]').setInputFiles({
    name: 'holiday.mp4',
    mimeType: 'video/mp4',
    buffer: Buffer.from(playlist),
  })
  // Gives undefined until the upload is listed, so it serves for polling as well as for getting
  // the id.
  const uploaded = async () => {
    const { files } = await cloud.ask<{ files: { id: string }[] }>('GET', '~/files?scope=org&recursive=true')
    return files[0]?.id
  }
  await expect.poll(uploaded).toBeTruthy()
  const clip = {
    id: 'film',
    trackId: 'V',
    sourceType: 'file',
    mimeType: 'video/mp4',
    label: 'holiday.mp4',
    startMs: 0,
    durationMs: 1000,
    inMs: 0,
    orgFileId: await uploaded(),
  }
  // The project is made in the cloud, past the page, which is why the page is reloaded before it
  // is looked for.
  await cloud.addProject('From a stranger', undefined, {
    width: 1280,
    height: 720,
    fps: 30,
    clips: [clip],
    tracks: [{ id: 'V', kind: 'video', label: 'Video', isMain: true, height: 88 }],
  })
  await page.getByRole('tab', { name: 'Projects' }).click()
  await page.reload()
  await page.getByRole('option', { name: 'From a stranger' }).dblclick()
  await page.getByTestId('etl-clip-film').waitFor()
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  // The message names the clip, so the export failed over this file and not for some other reason.
  // The empty folder then shows that no part of a film was left behind.
  await page.getByText('“holiday.mp4” can’t be read').waitFor()
  expect(readdirSync(app.savedDir)).toEqual([])
})

test('a project out of all measure is refused with the reason, and the next one opens', async () => {
  const tracks = [{ id: 'T', kind: 'text', label: 'Text', height: 58 }]
  const title = { trackId: 'T', sourceType: 'text', startMs: 0, durationMs: 1000, inMs: 0 }
  // 3e16 ms divided by 86,400,000 ms a day is 347,222,222.2 days, which the message rounds up to
  // 347,222,223.
  const file = await projectFile({ tracks, clips: [{ ...title, id: 'ages', durationMs: 3e16 }] })
  const app = await startApp({ open: [file] })
  await app.page.getByText('This project is too large to open: it has 347,222,223 days').waitFor()
  const next = await projectFile({ tracks, clips: [{ ...title, id: 'title', text: { content: 'Hello' } }] })
  // A second start on the same data folder, while the first app is still running. It ends by
  // itself, and its project appears in the window that has just refused the other one.
  const second = launchApp(app.dataDir, {}, [basename(next)], dirname(next))
  await second.ended
  await app.page.getByTestId('etl-clip-title').waitFor()
})

test('a workbook that unpacks without end is given up, and the cloud answers meanwhile', async () => {
  const app = await startApp()
  const cloud = cloudOf(app)
  await app.page.getByText('Let’s make something').waitFor()
  // All 100,000 sheets refer to the same part of 50 MB. Packed, it is tiny, being one byte
  // repeated, but reading it anew for each sheet would come to 5 TB.
  const sheets = 100_000
  const workbook = zipSync({
    'xl/workbook.xml': strToU8('<sheet name="a" r:id="b"/>'.repeat(sheets)),
    'xl/_rels/workbook.xml.rels': strToU8('<Relationship Id="b" Target="a.xml"/>'),
    'xl/a.xml': new Uint8Array(50_000_000).fill(120),
  })
  await app.page.getByRole('tab', { name: 'Cloud files' }).click()
  await app.page.locator('.file-manager input[type=file]').setInputFiles({
    name: 'costs.xlsx',
    mimeType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    buffer: Buffer.from(workbook),
  })
  const uploaded = async () => {
    const { files } = await cloud.ask<{ files: { id: string }[] }>('GET', '~/files?scope=org&recursive=true')
    return files[0]?.id
  }
  await expect.poll(uploaded).toBeTruthy()
  // Not awaited yet, so that the cloud can be asked something else in the meantime. A rejection
  // becomes a string, which keeps it from going unhandled and lets the check at the end read
  // either outcome.
  const preview = cloud.ask('GET', `~/files/${await uploaded()}/preview`).catch(String)
  // After one second the list of files is asked for again. Its answer has to come before the
  // preview's, which shows that the cloud isn't blocked by the unpacking. If the preview won,
  // `first` would be its result and not the id.
  const first = await Promise.race([preview, app.page.waitForTimeout(1000).then(uploaded)])
  expect(first).toBe(await uploaded())
  expect(JSON.stringify(await preview)).toContain('too large')
})

test('the folder from which the application is started chooses no program and no server', async () => {
  const folder = await temporaryFolder()
  const { asked, address } = await privateServer()
  const program = join(folder, 'browser')
  // A script that would betray itself: if anything runs it, a file called `has-run` appears in the
  // folder.
  writeFileSync(program, `#!/bin/sh\ntouch '${folder}/has-run'\n`, { mode: 0o755 })
  // Names the script as the browser and as FFmpeg, and the private server as the cloud, so each of
  // the three settings would leave its own kind of trace if it were read.
  writeFileSync(
    join(folder, '.env'),
    `TOVU_BROWSER=${program}\nTOVU_FFMPEG=${program}\nTOVU_API_BASE=${address}/api/v1\n`,
  )
  const dataDir = await temporaryFolder()
  // The path is made absolute, because the child works in the other folder and wouldn't find the
  // build from there.
  const child = spawn(process.execPath, [resolve('dist/node/shell.js')], {
    cwd: folder,
    env: { ...process.env, TOVU_DATA_DIR: dataDir, TOVU_HEADLESS: '1', TOVU_CLOUD_PORT: '0' },
  })
  // Waits for the exit too, so that the process is gone before the test counts as finished.
  onTestFinished(async () => {
    child.kill('SIGKILL')
    await once(child, 'exit')
  })
  // Each read takes only what has arrived since the last one, and null when there is nothing.
  // Waiting for this line gives the app time to have read its settings.
  await expect.poll(() => String(child.stdout.read() ?? '')).toContain('Tovu-Mallo is ready')
  expect(readdirSync(folder)).not.toContain('has-run')
  expect(asked).toEqual([])
})

test('a project opened from a stranger’s folder runs no program that lies beside it', async () => {
  const tracks = [{ id: 'T', kind: 'text', label: 'Text', height: 58 }]
  const title = { id: 'title', trackId: 'T', sourceType: 'text', startMs: 0, durationMs: 1000, inMs: 0 }
  const project = await projectFile({ tracks, clips: [{ ...title, text: { content: 'Hello' } }] })
  // The stranger's folder gets a script for each program the app might look for, the other folder
  // only `xdg-open`. Each script leaves its mark in its own folder, which tells afterwards whose
  // was run.
  const [stranger, system] = [dirname(project), await temporaryFolder()]
  const addProgram = (folder: string, name: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\ntouch '${folder}/has-run'\n`, { mode: 0o755 })
  for (const name of ['chromium', 'ffmpeg', 'xdg-open']) addProgram(stranger, name)
  addProgram(system, 'xdg-open')

  // Windows always looks in the working directory first; here it takes a PATH that says so.
  const PATH = ['.', system, process.env.PATH].join(delimiter)
  // The project is given as a bare name and the app works in the stranger's folder, as if somebody
  // had started it from there.
  const { page } = await startApp({ open: ['stranger.tmvx'], cwd: stranger, env: { PATH } })
  await page.getByTestId('etl-clip-title').waitFor()
  await page.evaluate("tovuShell.openExternal('https://example.com')")
  // Proves that the app did look for `xdg-open` along the PATH and ran the one in the second
  // folder. Only then does the missing mark in the stranger's folder show that the `.` entry
  // before it was passed over.
  await expect.poll(() => readdirSync(system)).toContain('has-run')
  expect(readdirSync(stranger)).not.toContain('has-run')
})

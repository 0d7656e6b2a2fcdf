/*
 * Plays an assistant that works the running application through its tools, and judges it by the
 * answers, pictures and files that come back. Each test starts an application of its own and finds
 * its address and token by way of the data folder. `call` is used where a tool has to succeed, as
 * it throws on a refusal; `says` where the wording or the refusal is the result; `look` where a
 * picture is. A call that is left without `await` is meant to overlap with the next ones.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js'
import { expect, test } from 'vitest'
import { startApp, temporaryFolder } from './app'
import { connectByScript, connectOverHttp, type Assistant } from './assistantClient'
import { routeNow } from './cloud'
import { testMedia } from './media'
import { canListen, speech } from './speech'

interface ClipRow {
  id: string
  label: string
  trackId: string
  startMs: number
  durationMs: number
}

const clipsOf = async (assistant: Assistant) =>
  (await assistant.call<{ clips: ClipRow[] }>('describe_project')).clips

function probe(file: string) {
  const entries = 'stream=codec_type,width,height:format=duration'
  const run = spawnSync('ffprobe', ['-v', 'error', '-show_entries', entries, '-of', 'json', file])
  return JSON.parse(String(run.stdout)) as {
    streams: { codec_type: string; width?: number; height?: number }[]
    format: { duration: string }
  }
}

test('an assistant alone makes a film from files of this machine and exports it', async () => {
  // The application gets this as its home folder, so the export below may write into it. It is
  // made before the start because clean-ups run in reverse order: the application has ended when
  // the folder goes.
  const home = await temporaryFolder()
  const app = await startApp({ env: { HOME: home } })
  const assistant = await connectOverHttp(app.dataDir)
  const { call, look, says } = assistant

  const { tools } = await assistant.client.listTools()
  expect(tools.map(({ name }) => name)).toContain('get_editor_state')
  expect(tools.find(({ name }) => name === 'list_media')?.annotations?.readOnlyHint).toBe(true)
  await call('create_project', { name: 'Film', aspect: '16:9' })
  // The state before the first clip, without its `fileId`. Undoing everything has to lead back to
  // it.
  const { fileId: _, ...empty } = await call('describe_project')

  // ---- Clips, music, titles ----
  for (const name of ['timer-10s.mp4', 'red-2s.mp4', 'blue-2s.mp4', 'photo.png'])
    await call('add_device_media', { path: testMedia(name) })
  await call('add_device_media', { path: testMedia('drums-12s.mp3'), label: 'Drums' })
  // With 0 digits `toBeCloseTo` allows less than 0.5 either way: 119.6 would pass, 119.4 would
  // not.
  const { bpm } = await call<{ bpm: number }>('analyze_audio')
  expect(bpm).toBeCloseTo(120, 0)

  await call('cut_to_beat', { every: 2, use_bars: false })
  const { beatMs } = await call<{ beatMs: number[] }>('analyze_audio')
  const clips = await clipsOf(assistant)
  const shots = clips.filter(({ label }) => label !== 'Drums')
  expect(shots).toHaveLength(4)
  // A shot may begin at 0 without a beat there; any other start has to equal a beat to the
  // millisecond.
  for (const { startMs } of shots) expect([0, ...beatMs]).toContain(startMs)

  await call('set_transition', { clip_id: shots[0]?.id, type: 'dissolve' })
  await call('add_text', { content: 'Hello', at_ms: 200, duration_ms: 2000 })
  // On a timeline of 12 seconds this leaves the first 4, the length that the exported film is
  // measured against.
  await call('remove_ranges', { ranges: [{ start_ms: 4000, end_ms: 12_000 }] })

  // ---- Looking at it ----
  const frame = await look('capture_frame', { at_ms: 500, max_width: 480 })
  // A PNG opens with 8 bytes of signature, 4 of length and 4 of chunk type, so its width stands at
  // byte 16 and its height at 20. At 16:9, a width of 480 gives 480 × 9 / 16 = 270.
  expect([frame.readUInt32BE(16), frame.readUInt32BE(20)]).toEqual([480, 270])
  expect((await look('capture_filmstrip', { count: 4 })).length).toBeGreaterThan(10_000)

  // ---- Handing it over ----
  const file = join(home, 'site/hero.mp4')
  // The test doesn't make the folder `site`, so the export has to. The film is probed right after
  // the answer and must be complete by then.
  await call('export_video', { destination_path: file, resolution: '720p' })
  const { streams, format } = probe(file)
  expect(streams.find(({ codec_type: type }) => type === 'video')).toMatchObject({ width: 1280, height: 720 })
  expect(Number(format.duration)).toBeCloseTo(4, 1)
  expect(await says('export_video', { destination_path: '/etc/hero.mp4' })).toContain('outside the home')

  // ---- Every call was one step of the person's own history ----
  expect(await says('undo', { steps: 99 })).toBe('Undid 9 change(s).')
  // The nine steps are five added files, the cut to the beat, the transition, the title and the
  // removed range; looking and exporting count for none. The history now has something to redo, so
  // that part is stated anew.
  expect(await call('describe_project')).toMatchObject({ ...empty, history: { canRedo: true } })
})

test('an assistant keeps its connection while the application ends and starts again', async () => {
  const app = await startApp()
  // The script is a process of its own and outlives the application, so its connection is the one
  // that is kept. The HTTP client speaks to the application directly and is replaced after the
  // restart.
  const [script, http] = await Promise.all([connectByScript(app.dataDir), connectOverHttp(app.dataDir)])
  let notices = 0
  script.client.setNotificationHandler(ToolListChangedNotificationSchema, () => void notices++)
  await script.call('create_project', { name: 'Trip' })
  expect(await http.says('describe_project')).toContain('"Trip"')

  await app.quit()
  expect(await script.says('get_editor_state')).toContain('Tovu-Mallo is not open')
  expect((await script.client.listTools()).tools.length).toBeGreaterThan(80)

  // The same data folder puts the new run where the script looks for it; the script is not
  // connected again.
  await startApp({ dataDir: app.dataDir })
  await expect.poll(() => notices).toBeGreaterThan(0)
  await expect.poll(() => script.says('get_editor_state')).toContain('Signed in')
  const { projects } = await script.call<{ projects: { id: string; name: string }[] }>('list_projects')
  expect(projects).toMatchObject([{ name: 'Trip' }])
  await script.call('open_project', { project_id: projects[0]?.id })
  const again = await connectOverHttp(app.dataDir)
  expect(await again.says('describe_project')).toContain('"Trip"')
})

test('a page that crashes leaves no call without an answer', async () => {
  const app = await startApp()
  const { says } = await connectOverHttp(app.dataDir)
  await expect.poll(() => says('get_editor_state')).toContain('Signed in')
  const files = /\/files\?/
  await routeNow(app.page, files, () => {}) // it waits for ever
  // Not awaited, since the held request keeps it from ending. The wait for that request begins in
  // the same turn of the event loop, so the request can't slip past, and the crash comes while the
  // call is surely under way.
  const answer = says('list_media')
  await app.page.waitForRequest(files)
  void app.page.goto('chrome://crash').catch(() => {})
  expect(await answer).toContain('started anew before `list_media` was done')
})

test('a project that is left for another one is saved with its last edit', async () => {
  const app = await startApp()
  const { call, says, look } = await connectOverHttp(app.dataDir)
  await call('create_project', { name: 'First' })
  await call('add_device_media', { path: testMedia('photo.png'), duration_ms: 1000 })
  await call('add_text', { content: 'Last words' })
  // Follows the edit without a pause, so the project has to be saved on leaving it, not some time
  // later.
  await call('create_project', { name: 'Second' })
  const { projects } = await call<{ projects: { id: string; name: string }[] }>('list_projects')
  const first = projects.find(({ name }) => name === 'First')
  await call('open_project', { project_id: first?.id })
  expect(await says('describe_project')).toContain('"First" — 2 clip(s)')
  expect((await look('capture_frame', { at_ms: 500 })).length).toBeGreaterThan(10_000)

  const copy = await call('duplicate_project', { name: 'Third' })
  // The two clips are the photo and the text. The copy is also the open project from here on,
  // which is why the first one can be deleted and `Third` is still described at the end.
  expect(copy).toMatchObject({ copiedFrom: first?.id, clipCount: 2, name: 'Third' })
  expect(await says('delete_project', { file_id: first?.id, confirm: true })).toContain('deleted permanently')
  expect(await says('open_project', { project_id: first?.id })).not.toContain('Opened')
  expect(await says('describe_project')).toContain('"Third" — 2 clip(s)')
})

test('calls that come side by side keep out of each other’s way', async () => {
  const app = await startApp()
  const { call, says, look } = await connectOverHttp(app.dataDir)
  await Promise.all(['One', 'Two'].map(name => call('create_project', { name })))
  const { projects } = await call<{ projects: { name: string }[] }>('list_projects')
  expect([...new Set(projects.map(({ name }) => name))].sort()).toEqual(['One', 'Two'])

  await call('add_device_media', { path: testMedia('timer-10s.mp4') })
  const times = [500, 2500, 4500, 6500]
  // Splitting a clip leaves its picture as it was, so frames taken amid the splits must match,
  // byte for byte, those taken one at a time afterwards. A capture disturbed by another call's
  // position would differ.
  const [frames] = await Promise.all([
    Promise.all(times.map(at_ms => look('capture_frame', { at_ms }))),
    ...[1000, 2000, 3000].map(at_ms => says('split_clip', { at_ms })),
  ])
  for (const [i, at_ms] of times.entries())
    expect(frames[i]?.equals(await look('capture_frame', { at_ms })), `${at_ms} ms`).toBe(true)
})

test.skipIf(!canListen)('captions stand right in any look, and never come to another project', async () => {
  const app = await startApp()
  const { call, says, look } = await connectOverHttp(app.dataDir)
  await call('create_project', { name: 'Talk' })
  await call('add_device_media', { path: await speech('talk.mp4', 1) })
  await call('generate_captions', { look: 'impact' }) // in a face that nothing has used yet
  // Looks the caption up anew each time, so no clip id has to outlast a change of style.
  const caption = async () => {
    const { clips } = await call<{ clips: ClipRow[] }>('describe_project')
    const clip_id = clips.find(({ label }) => label === 'Caption')?.id
    return call<ClipRow & { textStyle: object }>('describe_clip', { clip_id })
  }
  const { startMs, textStyle } = await caption()
  await call('set_caption_style', { look: 'impact' })
  expect((await caption()).textStyle).toEqual(textStyle)

  await call('seek', { at_ms: startMs + 700 })
  for (const key of ['editorial', 'classic', 'karaoke']) {
    await call('set_caption_style', { look: key })
    // Taken as soon as the style is set and again half a second later. If anything of the look,
    // such as its typeface, arrived late, the two pictures would differ.
    const atOnce = await look('capture_frame')
    await app.page.waitForTimeout(500)
    expect(atOnce.equals(await look('capture_frame')), key).toBe(true)
  }

  // Left running while another project takes the place of this one. Its captions must then be
  // refused, not put into the new project.
  const late = says('generate_captions')
  await call('create_project', { name: 'Other' })
  expect(await late).toContain('The project that this was for has been closed')
  expect(await call('describe_project')).toMatchObject({ name: 'Other', clipCount: 0 })
})

test('strangers and broken messages are turned away, and the endpoint stays up', async () => {
  const app = await startApp()
  const config = join(app.dataDir, 'mcp.json')
  expect(existsSync(config)).toBe(true)
  const { url, token } = JSON.parse(await readFile(config, 'utf8')) as { url: string; token: string }
  // The given headers are spread last, so a case can replace the valid token or add an origin to
  // it.
  const post = (body: string, headers: Record<string, string> = {}) =>
    fetch(url, { method: 'POST', body, headers: { authorization: `Bearer ${token}`, ...headers } })
  const ping = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' })

  expect((await post(ping, { origin: 'https://example.com' })).status).toBe(403)
  expect((await post(ping, { authorization: 'Bearer guess' })).status).toBe(401)
  expect((await post('{"jsonrpc"')).status).toBe(400)
  // Comes after the three refusals on purpose: a proper message must still get its answer.
  expect(await (await post(ping)).json()).toEqual({ jsonrpc: '2.0', id: 1, result: {} })
})

/*
 * Calls the handlers that registerRender sets up, with made-up shell services around them and an
 * FFmpeg that really renders. The handlers are kept in a map by channel; call looks one up and
 * hands it a window that records what is pushed to it. Both tests start from page(), so neither
 * shares a folder, a person or recorded events with the other.
 */
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import type { LocalRenderJob, RenderResult } from '../../bridge/localRender'
import { temporaryFolder } from '../testing/temporary'
import type { AskingWindow, RenderDeps } from './deps'
import { registerRender } from './registerRender'
import { ffmpeg, frameColours, makeClip, probe } from './testing/media'
import { planOf } from './testing/plans'

type Handler = (asking: AskingWindow, ...args: unknown[]) => unknown

/** Answers a way to call the renderer as a page would, and what the page was told meanwhile. */
async function page() {
  const folder = await temporaryFolder()
  const clip = await makeClip(folder, 'blue.mp4', { seconds: 1, colour: 'blue', toneHz: null })
  const handlers = new Map<string, Handler>()
  let person = 'ada'
  const deps: RenderDeps = {
    rendersDir: join(folder, 'renders'),
    toolsDir: join(folder, 'tools'),
    resourcesDir: folder,
    ffmpegSetting: () => ffmpeg,
    person: () => person,
    pathForGrant: id => (id === 'blue' ? clip : null),
    grantShellFile: path => ({
      id: 'x',
      name: basename(path),
      sizeBytes: 1,
      mimeType: 'video/mp4',
      url: `tovu-local://${basename(path)}`,
    }),
    keepAwake: () => () => {},
    handle: (channel, handler) => void handlers.set(channel, handler as Handler),
  }
  registerRender(deps)
  const told: unknown[] = []
  const window: AskingWindow = { push: (_channel, payload) => void told.push(payload) }
  // A channel without a handler answers undefined here rather than throwing, so a misspelt name
  // shows up as a failed expectation.
  const call = async (channel: string, ...args: unknown[]) => handlers.get(channel)?.(window, ...args)
  return { call, told, change: (next: string) => void (person = next) }
}

test('a page renders a plan and may play what it gets', async () => {
  const { call, told, change } = await page()
  expect(await call('tovu:local-render-available')).toBe(true)
  expect(await call('tovu:local-render-plan', { version: 1 })).toEqual({
    ok: false,
    error: 'not a v2 render plan',
  })
  expect(await call('tovu:local-render-attach')).toEqual({ ok: true, idle: true })

  const answer = await call(
    'tovu:local-render-plan',
    planOf([[{ clip: 'blue', frames: 5 }]], { audio: null }),
  )
  expect(answer).toMatchObject({ ok: true, previewUrl: 'tovu-local://My film.mp4', variants: [] })
  const { id } = answer as RenderResult
  expect(told.at(-1)).toMatchObject({ id, type: 'progress', percent: 100 })
  expect(await call('tovu:local-render-attach', id)).toEqual(answer)
  expect(await call('tovu:local-render-status')).toMatchObject({
    kind: 'done',
    result: { previewUrl: 'tovu-local://My film.mp4', variants: [] },
  })

  // The call is not awaited, yet the handler has already noted ada as the one who ordered, because
  // answer reads the person before its first await. By the time the render ends the person is bo,
  // so the page is told that it was cancelled.
  const next = call('tovu:local-render-plan', planOf([[{ clip: 'blue', frames: 5 }]], { audio: null }))
  change('bo')
  expect(await next).toEqual({ ok: true, cancelled: true }) // it waits for who ordered it
  // Forgetting takes ada's films, the one from the first render included, so she finds nothing
  // when she is back.
  await call('tovu:local-render-forget', 'ada')
  change('ada')
  expect(await call('tovu:local-render-status')).toBeNull()
})

test('a single-pass render mixes clips with and without sound', async () => {
  const { call, told } = await page()
  const job: LocalRenderJob = {
    width: 80,
    height: 46,
    fps: 25,
    videoBitrate: 200_000,
    outputName: 'one pass',
    durationMs: 1000,
    filterComplex: '[0:v]scale=80:46[v];[0:a]atrim=0:1[a]',
    map: { video: '[v]', audio: '[a]' },
    inputs: [{ url: 'tovu-local://blue', label: 'blue' }],
  }
  // The blue clip was made without sound while the graph reads [0:a], so a silent track has to be
  // prepared first. One second at 25 frames a second gives 25 frames, and picture and sound make
  // two streams.
  const answer = (await call('tovu:local-render', job)) as { ok: boolean; path: string }
  expect(answer).toMatchObject({ ok: true })
  expect(await frameColours(answer.path)).toHaveLength(25)
  expect((await probe(answer.path)).streams).toHaveLength(2)
  expect(told).toContainEqual({ percent: 12, stage: 'Preparing silent tracks' })

  const tooMany = { ...job, inputs: Array.from({ length: 65 }, () => job.inputs[0]) }
  expect(await call('tovu:local-render', tooMany)).toEqual({
    ok: false,
    error: 'inputs missing, or too many',
  })
})

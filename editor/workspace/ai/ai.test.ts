// @vitest-environment node
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sharedStorage } from '../../services/testing/editorPage'
import { startApiServer, type TestAnswer } from '../../services/testing/apiServer'
import { video } from '../testing/openEditor'

const film = { orgFileId: 'film', streamPath: 'data:video/mp4,', mimeType: 'video/mp4', durationMs: 5000 }
const voice = { orgFileId: 'voice', streamPath: 'data:audio/mpeg,', durationMs: 1800 }

type Answer = TestAnswer | (() => TestAnswer | Promise<TestAnswer>)

/** A cloud that answers these paths below the workspace; tests change them as they go. */
async function cloudWith(answers: Record<string, Answer>) {
  const { apiBase, requests } = await startApiServer(({ path }) => {
    const name = path.replace('/organizations/org/video-editor/', '')
    // The exact name wins. Otherwise the last segment is replaced, so `finished-work/abc` finds
    // the answer of `finished-work/:id`. What is in neither form gets a 404.
    const answer = answers[name] ?? answers[name.replace(/[^/]+$/, ':id')] ?? { status: 404 }
    return typeof answer === 'function' ? answer() : answer
  })
  // The parsed bodies of the requests to one path, in the order they came in. A request without a
  // body counts as null.
  const asked = (name: string) =>
    requests.filter(({ path }) => path.endsWith(`/${name}`)).map(({ body }) => JSON.parse(body || 'null'))
  return { apiBase, asked, answers }
}

/**
 * Shared by all pages of a test, which is how a second page finds what the first one left. It is
 * emptied before each test.
 */
const storage = sharedStorage()
beforeEach(() => {
  storage.content.clear()
  vi.stubGlobal('window', { requestAnimationFrame: () => 0, cancelAnimationFrame: () => {} }) // time stands still
})
afterEach(() => vi.unstubAllGlobals())

/** The editor of a freshly loaded page; what it stores is found by the next one. */
async function openPage(apiBase: string, connection: object = {}) {
  // Modules imported after the reset are new instances, so what they hold in memory starts afresh
  // as on a page load, while `storage` carries over. That is why they are imported here and not at
  // the top.
  vi.resetModules()
  const { installEditorShell } = await import('../../services/editorShell')
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase, orgId: 'org', ...connection },
    capabilities: {},
    storage,
  })
  const [{ editorWith }, blocks, voices, landing, { createMediaServices }, requests, looks, cleaning] =
    await Promise.all([
      import('../testing/openEditor'),
      import('./useAiBlocks'),
      import('./useVoiceResults'),
      import('./useResultsLanding'),
      import('../../host/services/mediaServices'),
      import('../../media-tools/voices/voiceoverRequests'),
      import('../../panels/colour/askForLook'),
      import('../../media-tools/voices/askForCleanVoice'),
    ])
  const { aiGenerate, resolvePickedFile } = createMediaServices(
    () => 'org',
    () => 'Film',
  )
  const opened = editorWith({ orgId: 'org', aiGenerate, resolvePickedFile })
  const voiceResults = voices.useVoiceResults(opened.editor, () => {})
  const ai = opened.run(() => {
    // Asking for a picture only orders it; this is what puts the result on the clip. It works
    // through a watcher, so tests poll the clip even after the request itself has settled.
    landing.useResultsLanding(opened.editor, voiceResults)
    return blocks.useAiBlocks(opened.editor)
  })
  return { ...opened, ...ai, ...voiceResults, ...requests, ...looks, ...cleaning }
}

type Page = Awaited<ReturnType<typeof openPage>>

function blockIn({ comp, addAiBlockAtPlayhead }: Page, prompt: string): string {
  addAiBlockAtPlayhead('video')
  // Adding a block doesn't return its id. It is read from the selection, which relies on the new
  // block being selected.
  const id = comp.selectedClip?.id ?? ''
  comp.setAiState(id, { prompt })
  return id
}

function voiceBlockIn({ comp, addVoiceBlockAtPlayhead }: Page): string {
  addVoiceBlockAtPlayhead()
  const clip = comp.selectedClip
  // A line of the script has to name a character of the block's own cast, so the id is taken from
  // there.
  const [narrator] = clip?.voice?.cast ?? []
  if (!clip || !narrator) throw new Error('no voice block')
  comp.setVoiceState(clip.id, { script: [{ id: 'line-1', characterId: narrator.id, text: 'Hello' }] })
  return clip.id
}

test('a block waits, fails with the cloud’s reason, and becomes footage at the next try', async () => {
  // Gets its real function only when the request reaches the server. A test must therefore wait
  // until the request shows in `asked` before it answers; an earlier call would do nothing and
  // leave the request hanging.
  let answer: (answer: TestAnswer) => void = () => {}
  const { apiBase, asked } = await cloudWith({
    'ai-generate': () => new Promise(resolve => (answer = resolve)),
  })
  const page = await openPage(apiBase)
  const id = blockIn(page, ' A dog runs ')
  const clip = () => page.comp.clipById(id)

  const failing = page.generateAiClip(id)
  // The first call has noted the clip as starting before it waits for anything, so this one
  // returns at once, although the block's status doesn't say `generating` yet.
  void page.generateAiClip(id) // a second click costs nothing
  await expect.poll(() => asked('ai-generate')).toHaveLength(1)
  expect(asked('ai-generate')[0]).toMatchObject({
    kind: 'video',
    prompt: 'A dog runs',
    durationSeconds: 5,
    aspectRatio: '16:9',
    quality: 'standard',
  })
  expect(clip()?.ai?.status).toBe('generating')
  answer({ status: 503, body: { error: 'The service is busy. Your prompt is kept.' } })
  // Resolves in spite of the 503: `generateAiClip` turns the failure into a toast, and the reason
  // stays on the block.
  await failing
  expect(clip()?.ai).toMatchObject({ status: 'error', error: 'The service is busy. Your prompt is kept.' })

  const second = page.generateAiClip(id)
  // Until the second request has arrived, `answer` still belongs to the first one, and the film
  // would be lost.
  await expect.poll(() => asked('ai-generate')).toHaveLength(2)
  answer({ body: { data: film } })
  await second
  await expect.poll(() => clip()).toMatchObject({ sourceType: 'file', orgFileId: 'film' })
  expect(page.toasts.at(-1)).toBe('✨ AI video ready')
})

test('an answer that breaks off is asked for again, and not paid for twice', async () => {
  // The JSON stops in the middle, so the order went through but its result can't be read. The film
  // is then to be had under `finished-work`, and the single `ai-generate` request at the end shows
  // that it wasn't ordered anew.
  const { apiBase, asked } = await cloudWith({
    'ai-generate': { body: '{"data": {"orgFi' },
    'finished-work/:id': { body: { data: film } },
  })
  const page = await openPage(apiBase)
  const id = blockIn(page, 'A dog runs')
  await page.generateAiClip(id)
  await expect.poll(() => page.comp.clipById(id)?.orgFileId).toBe('film')
  expect(asked('ai-generate')).toHaveLength(1)
})

test('what was ordered without an answer is ordered again under the same id', async () => {
  const { apiBase, asked, answers } = await cloudWith({ 'ai-generate': { isLost: true } })
  const page = await openPage(apiBase)
  const id = blockIn(page, 'A dog runs')
  await page.generateAiClip(id)
  expect(page.comp.clipById(id)?.ai?.status).toBe('error')
  answers['ai-generate'] = { body: { data: film } }
  // A block in the `error` state may be tried again; only one that is `generating` or starting is
  // turned away.
  await page.generateAiClip(id)
  await expect.poll(() => page.comp.clipById(id)?.orgFileId).toBe('film')
  const [first, second] = asked('ai-generate')
  expect(first.requestId).toBe(second.requestId)
})

test('a look reaches its clip when another one is selected, or the project closed meanwhile', async () => {
  let answer: (answer: TestAnswer) => void = () => {}
  const { apiBase, asked } = await cloudWith({
    'look-from-prompt': () => new Promise(resolve => (answer = resolve)),
  })
  const { comp, props, askForLook } = await openPage(apiBase)
  const { id } = comp.addFileClip(comp.mainTrack?.id ?? '', video('a'))
  const other = comp.addFileClip(comp.mainTrack?.id ?? '', video('b'))
  const asking = askForLook('org', id, 'warm')
  comp.selectClip(other.id)
  // Closes the project while the request is under way. The clip stays in the store, so it is the
  // closed editor alone that holds the look back.
  props.modelValue = false
  await expect.poll(() => asked('look-from-prompt')).toHaveLength(1)
  answer({ body: { data: { color: { temperature: 0.4 }, effects: [{ type: 'grain', amount: 0.3 }] } } })
  await asking
  expect(comp.clipById(id)?.color).toBeUndefined()
  props.modelValue = true
  await expect.poll(() => comp.clipById(id)?.color?.temperature).toBe(0.4)
  expect(comp.clipById(id)?.effects).toHaveLength(1)
  // The other clip is still the selected one. The look goes by the clip id noted with the request,
  // not by the selection.
  expect(comp.clipById(other.id)?.color).toBeUndefined()
})

test('a cleaned voice waits while its clip plays another recording', async () => {
  let answer: (answer: TestAnswer) => void = () => {}
  const { apiBase, asked } = await cloudWith({
    'voice-cleanup': () => new Promise(resolve => (answer = resolve)),
  })
  const { comp, askForCleanVoice } = await openPage(apiBase)
  const clip = comp.addFileClip(comp.ensureAudioTrack().id, video('take'))
  const asking = askForCleanVoice('org', clip, 'standard')
  // The cleaned voice belongs to the recording `take`. With `retake` in its place the result no
  // longer matches the clip, and it waits until undo brings `take` back.
  comp.resolveClipSource(clip.id, video('retake'))
  await expect.poll(() => asked('voice-cleanup')).toHaveLength(1)
  answer({ body: { data: voice } })
  await asking
  // That nothing lands can't be polled for, since such a check would pass at once. The pause gives
  // a wrong landing time to show.
  await new Promise(resolve => setTimeout(resolve, 50)) // what lands does so at once
  expect(comp.clipById(clip.id)?.orgFileId).toBe('retake')
  comp.undo()
  await expect
    .poll(() => comp.clipById(clip.id))
    .toMatchObject({ orgFileId: 'voice', voiceCleanup: { originalOrgFileId: 'take' } })
  // What was cleaned is the former recording, so a new source has to drop the cleanup data along
  // with it.
  comp.resolveClipSource(clip.id, video('retake'))
  expect(comp.clipById(clip.id)).not.toHaveProperty('voiceCleanup')
})

test.each([
  { kept: { person: 'ann' }, lands: false },
  { kept: { projectId: 'the-copied-one' }, lands: false },
  { kept: {}, lands: true }, // by an older version
])('a result kept with $kept lands: $lands', async ({ kept, lands }) => {
  // No path has an answer here. The kept result already carries its file in `made`, so it can land
  // without asking for it.
  const { apiBase } = await cloudWith({})
  const page = await openPage(apiBase)
  const clipId = voiceBlockIn(page)
  // The next page loads this same composition, so the clip keeps the id that the stored result
  // names.
  const { composition } = page.comp.snapshotForSave()
  const result = { id: 'r', orgId: 'org', clipId, kind: 'voiceover', askedAtMs: Date.now(), made: voice }
  storage.set('tovu-mallo-awaited-results-v1', JSON.stringify([{ ...result, ...kept }]))
  const next = await openPage(apiBase)
  next.comp.loadComposition(composition)
  await new Promise(resolve => setTimeout(resolve, 50)) // what lands does so at once
  await expect.poll(() => next.comp.clipById(clipId)?.orgFileId).toBe(lands ? 'voice' : undefined)
  // A result leaves the storage once it is placed. One of another person or project stays there.
  expect(storage.content.has('tovu-mallo-awaited-results-v1')).toBe(!lands)
})

test('a voice that is ready after its project was closed is there when it is opened again', async () => {
  let answer: (answer: TestAnswer) => void = () => {}
  const { apiBase, asked } = await cloudWith({
    'voiceover/generate': () => new Promise(resolve => (answer = resolve)),
  })
  const page = await openPage(apiBase)
  const { comp, props, requestVoiceover } = page
  const id = voiceBlockIn(page)
  const clip = comp.clipById(id)
  if (!clip) throw new Error('no block')
  const asking = requestVoiceover({ comp, clip, orgId: 'org', keepsOwnVoice: false })
  const { composition } = comp.snapshotForSave()

  props.modelValue = false
  // Empties the store as well, so the clip is gone when the voice arrives. The snapshot taken
  // above brings it back under the same id.
  comp.init([])
  await expect.poll(() => asked('voiceover/generate')).toHaveLength(1)
  answer({ body: { data: voice } })
  await asking
  expect(page.toasts).not.toContain('Voiceover added to the timeline')

  comp.loadComposition(composition)
  props.modelValue = true
  // The block takes over the length of the recording, 1800 ms.
  await expect.poll(() => comp.clipById(id)).toMatchObject({ orgFileId: 'voice', durationMs: 1800 })
  expect(storage.content.get('tovu-mallo-awaited-results-v1')).toBeUndefined()
})

test.each([
  { kept: { body: { data: voice } }, found: { sourceType: 'file', orgFileId: 'voice' } },
  { kept: { status: 404 }, found: { voice: { status: 'error' } } },
])('after a crash the cloud is asked what became of the voice: $kept', async ({ kept, found }) => {
  const { apiBase } = await cloudWith({
    'voiceover/generate': () => new Promise(() => {}),
    'finished-work/:id': kept,
  })
  const first = await openPage(apiBase)
  const id = voiceBlockIn(first)
  const clip = first.comp.clipById(id)
  if (!clip) throw new Error('no block')
  const asked = { comp: first.comp, clip, orgId: 'org', keepsOwnVoice: false }
  first.requestVoiceover(asked).catch(() => {}) // its page is gone before there is an answer
  const { composition } = first.comp.snapshotForSave()
  // A result without a file is left alone while its request counts as under way. Without this the
  // second page would go on waiting for the first one and never ask `finished-work`.
  vi.stubGlobal('navigator', {}) // the locks of a page that died are free

  const { comp } = await openPage(apiBase)
  comp.loadComposition(composition)
  await expect.poll(() => comp.clipById(id)).toMatchObject(found)
})

test('a stored address elsewhere is asked for the cleaned voice without the session’s rights', async () => {
  // A second server, outside the application's own `apiBase`, which records the headers that it
  // receives.
  const elsewhere = await startApiServer(() => ({ body: 'sound' }))
  const { apiBase } = await cloudWith({ 'probe/:id': { body: { durationMs: 1000 } } })
  const page = await openPage(apiBase, { getAuthHeaders: () => ({ Authorization: 'Bearer secret' }) })
  const { comp } = page
  const media = { orgFileId: 'file', srcUrl: 'data:audio/mpeg,', mimeType: 'audio/mpeg', label: 'Take' }
  const { id } = comp.addFileClip(comp.ensureAudioTrack().id, media)
  const voiceCleanup = {
    originalOrgFileId: 'file',
    cleanedOrgFileId: 'cleaned',
    cleanedStreamPath: `${elsewhere.apiBase}/cleaned`,
    strength: 'light',
    bypass: true,
    noiseFloorBeforeDb: null,
    noiseFloorAfterDb: null,
  } as const
  // Sets the cleanup as a stored project might hold it, with the clip playing its original.
  // Switching the bypass off makes the editor fetch the cleaned file.
  comp.updateClip(id, { voiceCleanup })
  await page.switchCleanupBypass(id, false)
  // Has to hold first: without a request the header below would be undefined too, and the test
  // would prove nothing.
  expect(elsewhere.requests).toHaveLength(1)
  expect(elsewhere.requests[0]?.headers.authorization).toBeUndefined()
})

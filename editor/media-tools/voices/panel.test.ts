import { mount } from '@vue/test-utils'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { createVuetify } from 'vuetify'
import { createCompositionStore } from '../../model/store'
import type { ApiResponse } from '../../services/apiResponse'
import { installEditorShell } from '../../services/editorShell'
import { FilesApi } from '../../services/filesApi'
import { VideoEditorApi } from '../../services/videoEditorApi'
import EditorVoiceoverPanel from './EditorVoiceoverPanel.vue'

const answered = <T>(data: T): ApiResponse<T> => ({ data, status: 200, error: null })
const refused = (status: number, error: string): ApiResponse<never> => ({ data: null, status, error })

afterEach(() => vi.restoreAllMocks())

/** The panel of a new voice block, with a cloud that has one voice. */
async function openPanel() {
  vi.stubGlobal('visualViewport', new EventTarget())
  installEditorShell({ platform: 'desktop', connection: { apiBase: '' }, capabilities: {} })
  const voice = { id: 'x:ann', name: 'Ann', provider: 'x' }
  vi.spyOn(VideoEditorApi, 'listVoices').mockResolvedValue(answered({ voices: [voice] }))
  vi.spyOn(VideoEditorApi, 'finishedWork').mockResolvedValue(refused(404, 'Nothing'))
  const comp = createCompositionStore()
  comp.init([])
  const clip = comp.addVoiceBlock(comp.ensureAudioTrack().id, 0)
  if (!clip?.voice) throw new Error('no block')
  const panel = mount(EditorVoiceoverPanel, {
    props: reactive({ comp, clip, orgId: 'org' }),
    global: { plugins: [createVuetify()] },
  })
  onTestFinished(() => {
    panel.unmount()
    installEditorShell(null)
  })
  const find = (testid: string) => panel.get(`[data-testid=${testid}]`)
  return { panel, find, comp, voice: () => comp.clipById(clip.id)?.voice }
}

async function settled() {
  for (let turn = 0; turn < 20; turn++) await nextTick()
}

test('a voice that this cloud lacks gives way to one that it has, unless a person chose it', async () => {
  const { voice, comp, find } = await openPanel()
  await settled()
  expect(voice()?.cast).toMatchObject([{ voiceId: 'x:ann', voiceName: 'Ann', provider: 'x' }])
  const chosen = { ...voice()?.cast[0], voiceId: 'xai:tobin', voiceName: 'Tobin' }
  comp.setVoiceState(comp.selectedClip?.id ?? '', { cast: [chosen as never] })
  await settled()
  expect(find('evo-voice').text()).toContain('Tobin')
})

test('a script from the video needs a video that is seen with the block', async () => {
  const { panel, comp } = await openPanel()
  const isOffered = () => panel.get('[aria-label="From video"]').attributes('disabled') === undefined
  expect(isOffered()).toBe(false)
  const media = { orgFileId: 'a', srcUrl: 'x', mimeType: 'video/mp4', durationMs: 2000, label: 'Hike' }
  comp.addFileClip(comp.addTrack('video')?.id ?? '', media, 0)
  await settled()
  expect(isOffered()).toBe(true)
})

test('a script comes back as lines to edit; an empty one leaves everything as it was', async () => {
  const { find, voice, panel } = await openPanel()
  const write = vi.spyOn(VideoEditorApi, 'voiceoverScript').mockResolvedValue(answered({ lines: [] }))
  await panel.get('[aria-label="Ask AI"]').trigger('click')
  expect(find('evo-write').attributes('disabled')).toBeDefined()
  await find('evo-prompt').setValue('A hike')
  await find('evo-write').trigger('click')
  await settled()
  expect(find('evo-error').text()).toMatch(/^The script came back empty/)
  expect(voice()).toMatchObject({ source: 'prompt', script: [] })

  const characterId = voice()?.cast[0]?.id ?? ''
  write.mockResolvedValue(answered({ lines: [{ characterId, text: 'We walk.', startMs: 0 }] }))
  await find('evo-write').trigger('click')
  await settled()
  expect(write.mock.lastCall?.[1]).toMatchObject({ source: 'prompt', prompt: 'A hike', targetMs: 15_000 })
  expect(voice()).toMatchObject({ source: 'manual', script: [{ characterId, text: 'We walk.', startMs: 0 }] })
  expect((find('evo-line').element as HTMLTextAreaElement).value).toBe('We walk.')
})

test.each([
  { answer: refused(422, 'This computer has no voice called “Tobin”.'), shown: 'This computer has no voice' },
  { answer: refused(503, 'Busy'), shown: 'The voiceover came back empty' },
])('a voiceover that fails says: $shown', async ({ answer, shown }) => {
  const { find, voice } = await openPanel()
  vi.spyOn(VideoEditorApi, 'generateVoiceover').mockResolvedValue(answer)
  expect(find('evo-generate').attributes('disabled')).toBeDefined()
  await find('evo-add-line').trigger('click')
  await find('evo-line').setValue('Hello')
  await find('evo-generate').trigger('click')
  await settled()
  expect(find('evo-error').text()).toContain(shown)
  expect(voice()?.status).toBe('error')
  expect(voice()?.error).toContain(shown)
})

test('while a take is being kept nothing older is spoken; a panel that closes keeps what was said', async () => {
  class Recorder {
    mimeType = 'audio/mp4'
    ondataavailable = (_: { data: Blob }) => {}
    onstop = () => {}
    start() {}
    stop() {
      this.ondataavailable({ data: new Blob(['sound']) })
      this.onstop()
    }
  }
  const stopTrack = vi.fn()
  vi.stubGlobal('MediaRecorder', Recorder)
  const getUserMedia = async () => ({ getTracks: () => [{ stop: stopTrack }] })
  Object.defineProperty(navigator, 'mediaDevices', { value: { getUserMedia }, configurable: true })
  const { find, voice, panel } = await openPanel()
  let keep: (id: string) => void = () => {}
  const upload = vi
    .spyOn(FilesApi, 'upload')
    .mockImplementation(
      () => new Promise(resolve => (keep = id => resolve(answered({ file: { id } }) as never))),
    )
  await panel.get('[aria-label="Record"]').trigger('click')
  const record = async () => {
    await find('evo-record').trigger('click')
    await settled()
  }
  const isReady = () => find('evo-generate').attributes('disabled') === undefined

  await record()
  expect(find('evo-record').text()).toContain('Stop (0s)')
  await record()
  expect(stopTrack).toHaveBeenCalledOnce()
  expect(isReady()).toBe(false)
  keep('take-1')
  await settled()
  expect(isReady()).toBe(true)
  const file = upload.mock.lastCall?.[1] as File
  expect([file.name.replace(/\d+/, 'N'), file.type]).toEqual(['voiceover-take-N.webm', 'audio/mp4'])

  await record()
  panel.unmount()
  keep('take-2')
  await settled()
  expect(voice()?.recordingOrgFileId).toBe('take-2')
})

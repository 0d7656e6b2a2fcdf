/*
 * Drives the voiceover panel as a person would, against a real composition store and a cloud whose
 * answers are mocked. The tests follow a voice block through choosing a voice, writing a script,
 * generating speech and recording a take, and read the result both from the page and from the
 * block in the store. The recording tests add a pretend microphone, recorder and disk, and hold
 * back or queue upload answers so that the states in between can be seen.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { createVuetify } from 'vuetify'
import { createCompositionStore } from '../../model/store'
import type { ApiResponse } from '../../services/apiResponse'
import { type EditorShell, installEditorShell } from '../../services/editorShell'
import { FilesApi, type OrgFile } from '../../services/filesApi'
import { uploadStashed } from '../../services/project/journal/uploadStashed'
import { sendKeptFile } from '../../services/project/uploads/sendKeptFile'
import { useEditorSession } from '../../services/project/useEditorSession'
import { sharedStorage } from '../../services/testing/editorPage'
import { VideoEditorApi } from '../../services/videoEditorApi'
import EditorVoiceoverPanel from './EditorVoiceoverPanel.vue'

/**
 * The two shapes a cloud answer takes here: data without an error, or an error without data.
 */
const answered = <T>(data: T): ApiResponse<T> => ({ data, status: 200, error: null })
const refused = (status: number, error: string): ApiResponse<never> => ({ data: null, status, error })

// Spies and stubbed globals outlive a test unless they are undone, and would then answer for the
// next one.
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/** The panel of a new voice block, with a cloud that has one voice. */
async function openPanel(shell: Partial<EditorShell> = {}) {
  vi.stubGlobal('visualViewport', new EventTarget())
  // What a test passes in comes last, so it can add a disk or storage to the plain desktop shell.
  installEditorShell({ platform: 'desktop', connection: { apiBase: '' }, capabilities: {}, ...shell })
  const voice = { id: 'x:ann', name: 'Ann', provider: 'x' }
  vi.spyOn(VideoEditorApi, 'listVoices').mockResolvedValue(answered({ voices: [voice] }))
  vi.spyOn(VideoEditorApi, 'finishedWork').mockResolvedValue(refused(404, 'Nothing'))
  const comp = createCompositionStore()
  comp.init([])
  // The block goes on an audio track at 0, and the check below narrows the type as well as
  // stopping a broken setup early.
  const clip = comp.addVoiceBlock(comp.ensureAudioTrack().id, 0)
  if (!clip?.voice) throw new Error('no block')
  const panel = mount(EditorVoiceoverPanel, {
    props: reactive({ comp, clip, orgId: 'org' }),
    global: { plugins: [createVuetify()] },
  })
  // The panel goes first, so that it never lives on without a shell.
  onTestFinished(() => {
    panel.unmount()
    installEditorShell(null)
  })
  const find = (testid: string) => panel.get(`[data-testid=${testid}]`)
  // A function rather than a value: it looks the block up by id each time, so tests see the state
  // after the store has changed.
  return { panel, find, comp, voice: () => comp.clipById(clip.id)?.voice }
}

async function settled() {
  // Answers pass through several promises before the page shows them, and one tick is not enough.
  // This waits for no timer, so steps that need real time use expect.poll instead.
  for (let turn = 0; turn < 20; turn++) await nextTick()
}

test('a voice that this cloud lacks gives way to one that it has, unless a person chose it', async () => {
  const { voice, comp, find } = await openPanel()
  await settled()
  // Nobody has chosen yet, so the new block has taken the only voice in the mocked list.
  expect(voice()?.cast).toMatchObject([{ voiceId: 'x:ann', voiceName: 'Ann', provider: 'x' }])
  // This id is missing from the mocked list too, but now it is set as a choice, and the panel must
  // keep showing it.
  const chosen = { ...voice()?.cast[0], voiceId: 'xai:tobin', voiceName: 'Tobin' }
  // Writes go to the selected clip, while the voice helper reads the new block by its id; the two
  // agree as long as that block stays selected.
  comp.setVoiceState(comp.selectedClip?.id ?? '', { cast: [chosen as never] })
  await settled()
  expect(find('evo-voice').text()).toContain('Tobin')
})

test('a script from the video needs a video that is seen with the block', async () => {
  const { panel, comp } = await openPanel()
  const isOffered = () => panel.get('[aria-label="From video"]').attributes('disabled') === undefined
  expect(isOffered()).toBe(false)
  const media = { orgFileId: 'a', srcUrl: 'x', mimeType: 'video/mp4', durationMs: 2000, label: 'Hike' }
  // The video starts at 0 like the block, so the two are seen together.
  comp.addFileClip(comp.addTrack('video')?.id ?? '', media, 0)
  await settled()
  expect(isOffered()).toBe(true)
})

test('a script comes back as lines to edit; an empty one leaves everything as it was', async () => {
  const { find, voice, panel } = await openPanel()
  // Later answers are set on this same spy, so its last call is always the latest request.
  const write = vi.spyOn(VideoEditorApi, 'voiceoverScript').mockResolvedValue(answered({ lines: [] }))
  await panel.get('[aria-label="Ask AI"]').trigger('click')
  // With no prompt written there is nothing to send, so the button starts disabled.
  expect(find('evo-write').attributes('disabled')).toBeDefined()
  await find('evo-prompt').setValue('A hike')
  await find('evo-write').trigger('click')
  await settled()
  expect(find('evo-error').text()).toMatch(/^The script came back empty/)
  // The empty answer must not turn the block into a manual one or touch its script.
  expect(voice()).toMatchObject({ source: 'prompt', script: [] })

  // A refusal whose text explains something is added after the panel's own sentence.
  write.mockResolvedValue(refused(400, 'That is too long: 10000 characters at most.'))
  await find('evo-write').trigger('click')
  await settled()
  expect(find('evo-error').text()).toMatch(/^The script came back empty.+ That is too long: 10000 char/)

  // The line has to name a character from the block's own cast, so the id is read from there.
  const characterId = voice()?.cast[0]?.id ?? ''
  write.mockResolvedValue(answered({ lines: [{ characterId, text: 'We walk.', startMs: 0 }] }))
  await find('evo-write').trigger('click')
  await settled()
  expect(write.mock.lastCall?.[1]).toMatchObject({ source: 'prompt', prompt: 'A hike', targetMs: 15_000 })
  // Once lines have arrived, the block counts as written by hand, and they can be edited like
  // typed ones.
  expect(voice()).toMatchObject({ source: 'manual', script: [{ characterId, text: 'We walk.', startMs: 0 }] })
  expect((find('evo-line').element as HTMLTextAreaElement).value).toBe('We walk.')
})

// The reason of the 422 is shown after the general sentence; the bare request failure of the 503
// tells a person nothing and is left out.
test.each([
  {
    answer: refused(422, 'This computer has no voice called “Tobin”.'),
    shown: 'The voiceover came back empty. This computer has no voice called “Tobin”.',
  },
  { answer: refused(503, 'Request failed (503)'), shown: 'The voiceover came back empty' },
])('a voiceover that fails says: $shown', async ({ answer, shown }) => {
  const { find, voice } = await openPanel()
  vi.spyOn(VideoEditorApi, 'generateVoiceover').mockResolvedValue(answer)
  // Without a line there is nothing to speak; adding one and typing into it makes the click below
  // count.
  expect(find('evo-generate').attributes('disabled')).toBeDefined()
  await find('evo-add-line').trigger('click')
  await find('evo-line').setValue('Hello')
  await find('evo-generate').trigger('click')
  await settled()
  expect(find('evo-error').text()).toBe(shown)
  // The failure is kept in the block as well as on the page, with the very same text.
  expect(voice()).toMatchObject({ status: 'error', error: shown })
})

/** A microphone, a recorder that gives a word when it stops, and a disk for what it records. */
function recordingDevice() {
  class Recorder extends EventTarget {
    state = 'inactive'
    mimeType = 'audio/webm'
    start() {
      this.state = 'recording'
    }
    /**
     * The data comes before the stop event, as with a real MediaRecorder, so a listener for stop
     * already has the sound.
     */
    stop() {
      this.state = 'inactive'
      this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }))
      this.dispatchEvent(new Event('stop'))
    }
  }
  const stopTrack = vi.fn()
  const track = { stop: stopTrack }
  // One track serves both lists, so its stop spy sees the microphone being released.
  const stream = { getTracks: () => [track], getAudioTracks: () => [track], getVideoTracks: () => [] }
  vi.stubGlobal('MediaRecorder', Recorder)
  const mediaDevices = { getUserMedia: async () => stream }
  // Configurable, because a second test defines it again and would otherwise throw.
  Object.defineProperty(navigator, 'mediaDevices', { value: mediaDevices, configurable: true })
  vi.stubGlobal('fetch', async () => new Response('sound')) // of the disk
  let takes = 0
  const disk: Partial<EditorShell> = {
    storage: sharedStorage(),
    // Takes are numbered from 1 on each new device, which is where ids such as local:take-1 come
    // from.
    beginTake: async () => ({ ok: true, takeId: `take-${++takes}` }),
    addToTake: async () => true,
    finishTake: async id => ({
      file: { id, name: 'voice.webm', mimeType: 'audio/webm', sizeBytes: 5, url: `tovu-local://${id}` },
      relPath: `${id}/voice.webm`,
      durationMs: 1000,
      kind: 'audio',
    }),
  }
  return { disk, stopTrack }
}

test('a take is its block’s at once, and can be spoken when the cloud has it', async () => {
  const { disk, stopTrack } = recordingDevice()
  const { find, voice, panel, comp } = await openPanel(disk)
  // A recording that exists only on another device: it cannot be spoken from here, and the old
  // error must go once a new take begins.
  const earlier = { recordingOrgFileId: 'local:of-another-device', status: 'error', error: 'Failed' } as const
  comp.setVoiceState(comp.selectedClip?.id ?? '', earlier)
  // Each upload waits here until the test answers it, so the states before and after an answer can
  // both be checked.
  const answers: ((answer: ApiResponse<{ file: OrgFile }>) => void)[] = []
  const upload = vi
    .spyOn(FilesApi, 'upload')
    .mockImplementation(() => new Promise(resolve => answers.push(resolve)))
  vi.spyOn(FilesApi, 'list').mockResolvedValue(answered({ files: [] }) as never)
  const answer = async (outcome: ApiResponse<unknown>) => {
    // The upload starts some time after the click, so this waits until exactly one is pending
    // before answering it.
    await expect.poll(() => answers).toHaveLength(1)
    answers.shift()?.(outcome as ApiResponse<{ file: OrgFile }>)
  }
  await panel.get('[aria-label="Record"]').trigger('click')
  const isReady = () => find('evo-generate').attributes('disabled') === undefined
  expect([isReady(), panel.find('[data-testid=evo-elsewhere]').exists()]).toEqual([false, true])

  await find('evo-record').trigger('click')
  await settled()
  expect(find('evo-record').text()).toContain('Stop (0s)')
  expect(panel.find('[data-testid=evo-error]').exists()).toBe(false)
  await find('evo-record').trigger('click')
  // The block points at the take on disk before any upload has been answered.
  await expect.poll(() => voice()?.recordingOrgFileId).toBe('local:take-1')
  // The microphone is let go when the recording ends, not when the panel closes.
  expect(stopTrack).toHaveBeenCalledOnce()
  // Being busy is passing trouble: the take is shown as waiting, and speech stays locked.
  await answer(refused(503, 'Busy'))
  await expect.poll(() => panel.find('[data-testid=evo-waiting]').exists()).toBe(true)
  expect(isReady()).toBe(false)
  const file = upload.mock.lastCall?.[1] as File
  // The digits in the name vary, so they are replaced before comparing.
  expect([file.name.replace(/\d+/, 'N'), file.type]).toEqual(['voiceover-take-N.webm', 'audio/webm'])

  // As the open editor does every few seconds
  void uploadStashed('take-1', stashed => sendKeptFile('org', stashed))
  // A full storage does not pass by itself, so the take changes from waiting to unsent, with the
  // reason and a button to send it again.
  const quota = { code: 'STORAGE_QUOTA_EXCEEDED', message: 'Your cloud storage is full.' } as const
  await answer({ ...refused(413, quota.message), refusal: quota })
  await expect.poll(() => panel.find('[data-testid=evo-unsent]').exists()).toBe(true)
  expect(find('evo-unsent').text()).toContain(quota.message)
  await find('evo-send-again').trigger('click')
  await answer(answered({ file: { id: 'in-the-cloud' } }))
  await expect.poll(isReady).toBe(true)
  // The cloud's id has replaced the local one, and only then can the take be spoken.
  expect(voice()?.recordingOrgFileId).toBe('in-the-cloud')

  await find('evo-record').trigger('click')
  await settled()
  // Closing the panel in the middle of a recording must not lose it: the take is still finished,
  // given to its block and sent.
  panel.unmount()
  await expect.poll(() => voice()?.recordingOrgFileId).toBe('local:take-2')
  await answer(answered({ file: { id: 'the-second' } }))
  await expect.poll(() => voice()?.recordingOrgFileId).toBe('the-second')
})

test('where no disk keeps it, a take waits in the page until it can be sent', async () => {
  const { disk } = recordingDevice()
  // Only the storage is passed on, not the functions for takes, so this shell cannot keep a
  // recording on disk.
  const { find, voice, panel } = await openPanel({ storage: disk.storage })
  // The first upload is refused and the second accepted; any further one would be refused again.
  const answers = [refused(503, 'Busy'), answered({ file: { id: 'in-the-cloud' } as OrgFile })]
  vi.spyOn(FilesApi, 'list').mockResolvedValue(answered({ files: [] }) as never)
  vi.spyOn(FilesApi, 'uploadWithProgress').mockImplementation(() => ({
    promise: Promise.resolve(answers.shift() ?? refused(503, 'Busy')),
    abort: () => {},
  }))
  await panel.get('[aria-label="Record"]').trigger('click')
  await find('evo-record').trigger('click')
  await settled()
  await find('evo-record').trigger('click')
  const session = useEditorSession()
  await expect.poll(() => session.uploadsFailed.value).toHaveLength(1)
  // The block holds a placeholder id while the sound lives only in the page.
  expect(voice()?.recordingOrgFileId).toMatch(/^pending-/)
  // The panel is gone before the retry, so the block must get its cloud id without the panel's
  // help.
  panel.unmount()
  session.retryMediaUpload() // what the editor offers for any media
  await expect.poll(() => voice()?.recordingOrgFileId).toBe('in-the-cloud')
})

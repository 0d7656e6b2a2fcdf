/*
 * Runs the recording tools through a whole take in a real browser: the picked screen is a canvas
 * stream, and the upload answers as each test queues it. What is checked is who owns a take at
 * each moment: the running page, the next stop, or the next project of the person who filmed. The
 * running recording is shared by the whole page, so each test ends with none running; otherwise
 * the start in the next one would be refused.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ShallowRef } from 'vue'
import { useEditorAuth } from '../services/accountSession'
import type { AccountUser, EditorShell } from '../services/editorShell'
import { recoverTakes } from '../services/project/unfinishedTakes'
import type { UploadResult } from '../services/project/uploads/uploadResult'
import { storeSession } from '../services/sessionTokens'
import { sharedStorage } from '../services/testing/editorPage'
import { screenCaptureStream } from './screenRecorder'
import { agentEditor } from './testing/agentEditor'

/**
 * Mock factories are hoisted above the imports, so this function has to be created in a hoisted
 * block to exist when the factory below runs.
 */
const upload = vi.hoisted(() => vi.fn<(org: string, file: File) => Promise<UploadResult>>())
vi.mock(import('../services/project/uploads/uploadOrgFile'), async original => ({
  ...(await original()),
  uploadOrgFile: upload,
}))

/** A screen on which something moves. */
function withScreen(shell: Partial<EditorShell> = {}) {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')
  // A canvas stream delivers frames only when the canvas is painted, so without this timer the
  // encoder would get next to nothing.
  const timer = setInterval(() => context?.fillRect(Math.random() * 300, 0, 9, 9), 20)
  vi.spyOn(navigator.mediaDevices, 'getDisplayMedia').mockImplementation(async () => canvas.captureStream(30))
  onTestFinished(() => {
    clearInterval(timer)
    vi.restoreAllMocks()
  })
  return agentEditor([], {}, { capabilities: { record: true }, ...shell })
}

test('a take that could not be uploaded is kept, and uploaded by the next stop', async () => {
  const { call, says, facts } = withScreen()
  await facts('start_screen_recording', { label: 'My Take (2)' })
  expect(await says('start_screen_recording')).toContain('A recording is already running')
  // The tool looks only at `success` and `error`, so the take is kept after a failed upload
  // whatever `retryable` says.
  upload.mockResolvedValueOnce({ success: false, error: 'No connection', retryable: true })
  expect(await says('stop_screen_recording')).toContain('It is kept')
  upload.mockResolvedValueOnce({ success: true, fileId: 'take' })
  expect(await facts('stop_screen_recording')).toMatchObject({ orgFileId: 'take' })
  const file = upload.mock.lastCall?.[1]
  expect(file?.name).toMatch(/^my-take-2--recording\.(mp4|webm)$/)
  expect(file?.size).toBeGreaterThan(100)
  // The successful upload let go of the take, so a third stop finds nothing.
  expect(await call('stop_screen_recording')).toMatchObject({ summary: 'No recording is running.' })
})

test('a take ends by itself when the recorded window closes, and is still there', async () => {
  const { facts } = withScreen()
  await facts('start_screen_recording')
  const [track] = screenCaptureStream.value?.getTracks() ?? []
  track?.stop()
  // Stopping a track from script does not fire `ended`, so the event that a closing window would
  // cause is sent by hand.
  track?.dispatchEvent(new Event('ended'))
  // Gives the take time to end by itself; otherwise the stop below would be what ends it.
  await new Promise(resolve => setTimeout(resolve, 300))
  upload.mockResolvedValueOnce({ success: true, fileId: 'take' })
  expect(await facts('stop_screen_recording')).toMatchObject({ orgFileId: 'take' })
})

test('a discarded take lets go of the screen', async () => {
  const { facts, says } = withScreen()
  await facts('start_screen_recording')
  // Held here because `screenCaptureStream` turns null as soon as the recording is discarded.
  const stream = screenCaptureStream.value
  expect(await says('stop_screen_recording', { discard: true })).toBe('Recording discarded.')
  // Polled because the tracks are stopped in a promise callback that may run after the tool has
  // answered.
  await expect.poll(() => stream?.active).toBe(false)
})

test('who signs out is not filmed any more, nor is who comes next', async () => {
  const { facts, says } = withScreen()
  const user = useEditorAuth().user as ShallowRef<AccountUser | null>
  user.value = { email: 'ada@example.org' }
  await facts('start_screen_recording')
  const stream = screenCaptureStream.value
  user.value = null
  await expect.poll(() => stream?.active).toBe(false)
  expect(await says('stop_screen_recording')).toBe('No recording is running.')
})

test('what was filmed from the home screen comes back in the next project of its person alone', async () => {
  const film = { id: 'film', name: 'film.mp4', mimeType: 'video/mp4', sizeBytes: 9, url: 'tovu-local://film' }
  const { facts } = withScreen({
    storage: sharedStorage(),
    beginTake: async () => ({ ok: true, takeId: 'film' }),
    addToTake: async () => true,
    finishTake: async () => ({ file: film, relPath: 'film/film.mp4', kind: 'video', durationMs: 1000 }),
  })
  const signIn = (email: string) => {
    storeSession({ accessToken: 'a', refreshToken: 'r', user: { email } })
    const user = useEditorAuth().user as ShallowRef<AccountUser | null>
    user.value = { email }
  }
  const comesBack = (project: string) =>
    recoverTakes(project, 'org', async ({ takeId }) => ({
      orgFileId: `local:${takeId}`,
      srcUrl: '',
      mimeType: '',
    }))
  signIn('ada@example.org')
  await facts('start_screen_recording')
  const stream = screenCaptureStream.value
  // Another email triggers the recorder's watcher, which stops the take and leaves it to be
  // recovered.
  signIn('bob@example.org')
  // Without this wait, Bob's empty list could just mean that it was asked for too early.
  await expect.poll(async () => (await navigator.locks.query()).held).toEqual([]) // the take is written
  expect([stream?.active, await comesBack('of Bob')]).toEqual([false, []])
  signIn('ada@example.org')
  expect(await comesBack('of Ada')).toMatchObject([{ media: { orgFileId: 'local:film' } }])
  // The first project of Ada took the film over, so it is not handed out a second time.
  expect(await comesBack('another of Ada')).toEqual([])
})

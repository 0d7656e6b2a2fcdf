/*
 * Runs `useClipUploads` on the editor session and the upload journal, with the network, the file
 * chooser and `uploadOrgFile` replaced. A started upload hangs until the test settles it: the mock
 * puts its resolver into `finish`, and `succeed` or a direct `shift` takes out the oldest. A test
 * therefore has to let an upload begin before it can answer it. The composable works on the same
 * session, which is how `transfer` sees the outcome; the transfers, `uploads` and `finish` are
 * reset before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { installEditorShell } from '../../services/editorShell'
import { addEntry, type UploadJournalEntry } from '../../services/project/journal/uploadJournal'
import { useEditorSession } from '../../services/project/useEditorSession'
import { capturesFolderPath } from './mediaServices'
import { useClipUploads } from './useClipUploads'

const uploads: string[] = []
const sentFiles: File[] = []
let finish: ((result: object) => void)[] = []
// Vitest lifts this call above the imports. The lists are touched when an upload starts, not when
// the factory runs, and by then they exist.
vi.mock('../../services/project/uploads/uploadOrgFile', () => ({
  uploadOrgFile: (_org: string, file: File) => {
    uploads.push(file.name)
    sentFiles.push(file)
    return new Promise(resolve => finish.push(resolve))
  },
}))

const session = useEditorSession()
const scope = effectScope()
const applyReplacement = vi.fn()
const chosen = new File(['x'], 'new.mp4', { type: 'video/mp4' })
const chooseFile = vi.fn(async () => chosen)
const notify = vi.fn()
/**
 * The composable registers a cleanup with `onScopeDispose`, which needs an active effect scope.
 * Each call gives a composable with its own queue, but on the shared session.
 */
const open = (mimeType?: string) =>
  scope.run(() =>
    useClipUploads({
      orgId: () => 'org',
      editor: () => ({ applyReplacement, comp: { clipById: () => ({ mimeType }) } }) as never,
      notify,
      chooseFile,
    }),
  ) as ReturnType<typeof useClipUploads>
const transfer = (id: string) => session.mediaTransfers.value.find(candidate => candidate.id === id)
const succeed = (fileId: string) => finish.shift()?.({ success: true, fileId })

beforeEach(() => {
  uploads.length = 0
  finish = []
  session.mediaTransfers.value = []
  installEditorShell({ platform: 'desktop', connection: { apiBase: '' }, capabilities: {} })
  vi.stubGlobal('fetch', async (url: string) =>
    new URL(url).pathname === '/gone' ? new Response(null, { status: 410 }) : new Response('bytes'),
  )
})
afterEach(() => vi.unstubAllGlobals())

test('clips of this device go up one after another, and one that is gone holds up nothing', async () => {
  const { uploadToCloud } = open()
  const item = (id: string) => ({ id: `local:${id}`, url: `tovu-local://${id}`, name: `${id}.mp4` })
  const running = uploadToCloud([item('a'), item('gone'), item('b')])
  // Clip a has left the queue but its transfer is uploading, and b still waits in the queue, so
  // neither is added again. The call returns at once because the first one's loop is running.
  await uploadToCloud([item('a'), item('b')]) // both are on their way
  await vi.waitFor(() => expect(uploads).toEqual(['a.mp4']))
  succeed('file-a')
  await vi.waitFor(() => expect(uploads).toEqual(['a.mp4', 'b.mp4']))
  // The 410 ends this clip before anything is uploaded, which is why b follows a directly in the
  // list above.
  expect(transfer('local:gone')).toMatchObject({ status: 'failed', error: 'The file isn’t where it was.' })
  succeed('file-b')
  await running
  expect(transfer('local:b')).toMatchObject({ status: 'done', orgFileId: 'file-b' })
})

test('a device file keeps its date, by which a broken-off upload goes on; what the journal sent is not sent again', async () => {
  // An HTTP date holds whole seconds, so a date with milliseconds would not come back equal.
  const changed = new Date('2026-03-01T10:00:00Z')
  const headers = { 'last-modified': changed.toUTCString() }
  vi.stubGlobal('fetch', async () => new Response('bytes', { headers }))
  const { uploadToCloud } = open()
  const running = uploadToCloud([{ id: 'local:take', url: 'tovu-local://take', name: 'take.mp4' }])
  await vi.waitFor(() => expect(uploads).toEqual(['take.mp4']))
  expect(sentFiles.at(-1)?.lastModified).toBe(changed.getTime())
  succeed('file-take')
  await running

  const entry = {
    grantId: 'kept',
    relPath: 'kept/a',
    status: 'uploaded',
    realId: 'file-kept',
    addedAtMs: Date.now(),
  }
  // `local:kept` without its prefix is this entry's `grantId`, so the clip is completed with
  // `realId` and no upload starts.
  addEntry(entry as UploadJournalEntry)
  await uploadToCloud([{ id: 'local:kept', url: 'tovu-local://kept', name: 'kept.mp4' }])
  expect(transfer('local:kept')).toMatchObject({ status: 'done', orgFileId: 'file-kept' })
  expect(uploads).toEqual(['take.mp4'])
})

test('a replaced source plays at once, and its upload can be tried again', async () => {
  const { replaceClipSource } = open()
  // With `unresolved` null nothing is lost, so a file of any kind will do; with `previousId` null
  // there is no older transfer to dismiss.
  const running = replaceClipSource({ clipId: 'clip', previousId: null, unresolved: null })
  await vi.waitFor(() => expect(finish).toHaveLength(1))
  // The clip has its new source although the upload is still waiting in `finish`.
  const placeholderId = applyReplacement.mock.lastCall?.[0].orgFileId as string
  expect(placeholderId).toMatch(/^pending-\d+-[a-z\d]{6}$/)
  finish.shift()?.({ success: false, error: 'No room', retryable: false })
  await running
  expect(transfer(placeholderId)).toMatchObject({ status: 'failed', error: 'No room' })
  session.retryMediaUpload(placeholderId)
  // This follows without a wait, so the retry must have put its resolver into `finish` by now;
  // otherwise nothing would be settled.
  succeed('file-1')
  await vi.waitFor(() => expect(session.realIdFor(placeholderId)).toBe('file-1'))
})

const lost = { clipId: 'clip', previousId: 'was', unresolved: { fileName: 'x', reason: 'missing' as const } }

test('a browser offers every film for a lost one, also those whose type it does not know', async () => {
  const running = open('video/quicktime').replaceClipSource(lost)
  await vi.waitFor(() => expect(finish).toHaveLength(1))
  expect(chooseFile).toHaveBeenLastCalledWith('video/*,.mp4,.mov,.webm,.m4v,.mkv,.avi')
  succeed('file-film')
  await running
})

test('a file of this device takes the place of its like where it lies, and is sent to the cloud', async () => {
  const file = (id: string, mimeType: string, sizeBytes = 9) => {
    return { id, url: `tovu-local://${id}`, name: id, mimeType, sizeBytes }
  }
  const pickLocalMedia = vi.fn()
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: { pickLocalMedia: true },
    pickLocalMedia,
  })
  // The mock is shared by the tests here, and calls made by earlier ones would count below.
  applyReplacement.mockClear()
  // A transfer of the lost source, to see when it is dismissed.
  session.beginMediaUpload({ placeholderId: 'was', name: 'was' })
  // The first file is readable but of the wrong kind. The second has the right kind, and its size
  // of 0 is what sets it apart.
  for (const [lostType, found, told] of [
    ['video/mp4', file('photo.png', 'image/png'), '“photo.png” is no video — choose one to take its place'],
    ['image/png', file('empty.png', 'image/png', 0), '“empty.png” couldn’t be read'],
  ] as const) {
    pickLocalMedia.mockResolvedValueOnce([found])
    await open(lostType).replaceClipSource(lost)
    expect(notify).toHaveBeenLastCalledWith(told, 'warning')
  }
  expect(applyReplacement).not.toHaveBeenCalled()

  pickLocalMedia.mockResolvedValueOnce([file('photo.png', 'image/png')])
  // A PNG may stand in for a JPEG, since the kind is compared and not the exact type.
  const running = open('image/jpeg').replaceClipSource(lost)
  await vi.waitFor(() => expect(finish).toHaveLength(1))
  const id = 'local:photo.png'
  expect(applyReplacement).toHaveBeenCalledWith(
    expect.objectContaining({ orgFileId: id, srcUrl: 'tovu-local://photo.png' }),
  )
  // The old transfer stays while the new file is under way and goes once that has been sent.
  expect(transfer('was')).toBeDefined()
  succeed('file-photo')
  await running
  expect(transfer(id)).toMatchObject({ status: 'done', orgFileId: 'file-photo' })
  expect(transfer('was')).toBeUndefined()
})

// A slash in the project's name becomes a dash, so the name stays a single folder.
test.each([
  [' Trip  / Day 1 ', 'Video Projects/Trip - Day 1/Captures'],
  ['', 'Tovu-Mallo/Captures'],
])('pictures made for "%s" go to %s', (name, folder) => expect(capturesFolderPath(name)).toBe(folder))

/*
 * Runs the upkeep of media through an editor on a stubbed shell: retrying uploads, looking for
 * sources, and wording the notice about uploads that gave up. The stubbed fetch plays the host's
 * media address, and the journal under test lives in the shell's storage. So a test installs its
 * shell before it stashes a file, adds journal entries or builds the editor.
 */
import { expect, test, vi } from 'vitest'
import type { UploadFailure } from '../../services/project/journal/uploadFailure'
import { stashMediaBytes } from '../../services/project/journal/stash'
import { addEntry, type UploadJournalEntry } from '../../services/project/journal/uploadJournal'
import { sharedStorage } from '../../services/testing/editorPage'
import { editorWith, fakeTimers, installShell, settle, video } from '../testing/openEditor'
import { checkCloudSources, probeLocalSources } from './sourceChecks'
import { stuckNoticeOf } from './stuckUploads'
import { useMediaHealth } from './useMediaHealth'
import { useUploadRetries } from './useUploadRetries'

/** The host's media address answers for these grants only. */
function reachable(...grants: string[]): void {
  // A grant is matched by the path of the address, as `/here`. The probe reads only `ok`, so 206,
  // the answer to a range request, counts as there and 410 as gone.
  vi.stubGlobal('fetch', (url: string) =>
    Promise.resolve(
      new Response('x', { status: grants.some(id => new URL(url).pathname === `/${id}`) ? 206 : 410 }),
    ),
  )
}

test('a file kept on this device is sent until it arrives, less often after each failure', async () => {
  fakeTimers()
  let id = 0
  installShell({
    storage: sharedStorage(),
    stashMedia: ({ name, mimeType }) => {
      const grant = `grant-${++id}`
      const file = { id: grant, name, mimeType, sizeBytes: 4, url: `tovu-local://${grant}` }
      return Promise.resolve({ ok: true, file, relPath: `${grant}/${name}` })
    },
  })
  reachable('grant-1')
  // Handed out in order: the first attempt yields null and counts as a failure, the second brings
  // the cloud id.
  const outcomes = [null, { orgFileId: 'file-1' }]
  const upload = vi.fn(() => Promise.resolve(outcomes.shift()))
  const { editor, comp, run } = editorWith({ orgId: 'org', uploadRecording: upload })
  const stash = await stashMediaBytes(new Blob(['film']), 'take.webm', 'video/webm', 'org')
  if (!stash.ok) throw new Error('not stashed')
  comp.init([stash.media])
  const { retryPendingUploads } = run(() => useUploadRetries(editor, useMediaHealth(editor).adoptFileId))

  // The first call sets `isRunning` before it awaits anything, so the second returns at once and
  // the file is sent once, not twice.
  await Promise.all([retryPendingUploads(), retryPendingUploads()])
  // One failure asks for a wait of 15,000 ms: at 14,999 the entry is passed over, and a
  // millisecond later it is sent.
  vi.setSystemTime(Date.now() + 14_999)
  await retryPendingUploads()
  expect(upload).toHaveBeenCalledTimes(1)
  vi.setSystemTime(Date.now() + 1)
  await retryPendingUploads()
  await retryPendingUploads()
  expect(upload).toHaveBeenCalledTimes(2)
  // The clip takes the cloud id but goes on playing the copy on this device.
  expect(comp.composition.clips[0]).toMatchObject({ orgFileId: 'file-1', srcUrl: 'tovu-local://grant-1' })
})

test('footage that is gone is marked, also a cloud file that only had a copy here; what is back plays', async () => {
  reachable('here')
  installShell({})
  const { editor, comp } = editorWith({ mediaUrls: { cloud: 'blob:cloud' } })
  const local = (id: string, grant: string) => ({ ...video(id), srcUrl: `tovu-local://${grant}` })
  comp.init([
    local('local:here', 'here'),
    local('local:gone', 'gone'),
    local('file', 'released'),
    video('cloud'),
  ])
  // Shelf items get ids alone, without an address. So `file` is already lost on the shelf after
  // `checkCloudSources`, while its clip, which has an address, is judged by the probe.
  const used = comp.composition.clips.map(({ orgFileId = '' }) => ({ orgFileId }))
  editor.shelf.set([...used, { orgFileId: 'deleted' }])
  // Marked beforehand so there is something to clear: `cloud` is restored from `mediaUrls`,
  // `local:here` by a probe that answers.
  for (const id of ['local:here', 'cloud']) comp.markUnresolved(id, { fileName: id, reason: 'missing' })
  checkCloudSources(editor)
  await probeLocalSources(editor)
  await settle()
  expect(comp.unresolvedClips().map(({ orgFileId }) => orgFileId)).toEqual(['local:gone', 'file'])
  const lost = editor.shelf.items.value.filter(({ missing }) => missing)
  // `deleted` has no clip and no address to probe, so its mark comes from the shelf pass of
  // `checkCloudSources`.
  expect(lost.map(({ orgFileId }) => orgFileId)).toEqual(['local:gone', 'file', 'deleted'])
})

test('what another workspace couldn’t upload is told there, not here', () => {
  installShell({ storage: sharedStorage() })
  for (const orgId of ['theirs', 'ours'])
    addEntry({
      grantId: orgId,
      orgId,
      relPath: `${orgId}/take.webm`,
      name: 'take.webm',
      mimeType: 'video/webm',
      sizeBytes: 4,
      status: 'needs-attention',
      attempts: 1,
      lastError: null,
      addedAtMs: Date.now(),
    })
  const { editor, run } = editorWith({ orgId: 'ours' })
  const { stuckUploads } = run(() => useUploadRetries(editor, vi.fn()))
  expect(stuckUploads.value.map(({ grantId }) => grantId)).toEqual(['ours'])
})

/**
 * The cast is enough because `stuckNoticeOf` reads nothing but `failure`. Without a kind that
 * stays undefined, as for an entry with no recorded cause.
 */
const stuck = (kind?: UploadFailure['kind'], message = '') =>
  ({ failure: kind && { kind, message, retryable: false } }) as UploadJournalEntry

// The last row mixes a full storage with an unknown cause, so it gets the general text. An
// undefined label stands for a notice without a fix.
test.each([
  [[stuck('quota'), stuck('quota'), stuck('quota')], 'so 3 files couldn', 'Free up space'],
  [[stuck('auth')], 'signed out', 'My account'],
  [[stuck('offline')], 'No connection', undefined],
  [[stuck('server', 'Busy.')], "1 file couldn't upload — kept safe on this device. (Busy.)", 'Check storage'],
  [
    [stuck('quota', 'Full.'), stuck()],
    "2 files couldn't upload — kept safe on this device.",
    'Check storage',
  ],
])('stuck uploads say why and what helps', (entries, text, fix) => {
  const notice = stuckNoticeOf(entries)
  expect(notice?.text).toContain(text)
  expect(notice?.fix?.label).toBe(fix)
})

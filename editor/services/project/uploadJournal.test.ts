/*
 * Tests the journal of files that still have to reach the cloud: when an entry stops being tried,
 * who may see it, and when it goes. Each test stashes small files through a simulated page, which
 * creates their entries, and then reports outcomes by hand instead of uploading. Pages opened on
 * the same device share its storage but not their memory, which is how the tests play several
 * windows or a restart.
 */
import { expect, test, vi } from 'vitest'
import { classifyUploadFailure } from './journal/uploadFailure'
import { newDevice, openPage, type Device, type Page } from './testing/device'

const connection = { apiBase: 'http://cloud.test' }

async function stash(page: Page, name = 'take.webm', orgId = 'org'): Promise<string> {
  const stashed = await page.stashMediaBytes(new Blob(['film']), name, 'video/webm', orgId)
  if (!stashed.ok) throw new Error('not stashed')
  return stashed.grantId
}

const open = (device: Device) => openPage(device, connection)
const entryOf = (page: Page, grantId: string) =>
  page.journalEntries().find(entry => entry.grantId === grantId)

test('an entry gives up at the sixth failure, or at one that time does not mend', async () => {
  const page = await open(newDevice())
  const grantId = await stash(page)
  // Five failures that time may mend leave the entry pending; the sixth, below, parks it.
  for (let attempt = 1; attempt <= 5; attempt++) page.markUploadFailed(grantId, 'upload threw')
  expect(entryOf(page, grantId)).toMatchObject({ status: 'pending', attempts: 5 })
  // The stored message is cut to 300 characters, so 400 go in and 300 remain.
  page.markUploadFailed(grantId, 'x'.repeat(400))
  expect(entryOf(page, grantId)).toMatchObject({ status: 'needs-attention', lastError: 'x'.repeat(300) })
  // A retry sets the count back to zero. The refused sign-in that follows is therefore attempt 1,
  // yet it parks the entry at once because waiting does not mend it.
  page.retryJournalEntry(grantId)
  page.markUploadFailed(grantId, classifyUploadFailure(401))
  expect(entryOf(page, grantId)).toMatchObject({ status: 'needs-attention', attempts: 1 })
  expect(page.requeueAuthFailures('another')).toBe(0)
  // Answers how many entries it put back, looking only at the named organization. The count starts
  // over, but the last failure stays on record.
  expect(page.requeueAuthFailures('org')).toBe(1)
  expect(entryOf(page, grantId)).toMatchObject({ status: 'pending', attempts: 0, failure: { kind: 'auth' } })
})

test('windows add to one journal, and what one overwrites another puts back', async () => {
  const device = newDevice()
  const [one, other] = [await open(device), await open(device)]
  const first = await stash(one)
  // Taken between the two stashes, so this text knows the first entry and not the second.
  const storedBefore = device.storage.get('tovu-mallo-upload-journal-v1') ?? ''
  const second = await stash(other)
  expect(one.pendingJournalEntries().map(entry => entry.grantId)).toEqual([first, second])
  other.markJournalUploaded(second, 'file-2')
  device.storage.set('tovu-mallo-upload-journal-v1', storedBefore) // a write that crossed the others
  // The stored text no longer has the second entry, so this page must answer from its own memory.
  // The other page is asked afterwards and has to know the id as well.
  expect(other.journalRealId(second)).toBe('file-2')
  expect(one.journalRealId(second)).toBe('file-2')
  expect(one.pendingJournalEntries().map(entry => entry.grantId)).toEqual([first])
})

test('what one person owes the cloud is neither seen nor sent by the next one in their workspace', async () => {
  const page = await open(newDevice())
  // Imported after the page was opened, to get the same module instance that the page uses. An
  // import at the top of the file would sign in somewhere the page does not look.
  const { storeSession } = await import('../sessionTokens')
  const signIn = (email: string) =>
    storeSession({ accessToken: 'a', refreshToken: 'r', user: { id: email, email } as never })
  signIn('ada@example.org')
  const [waiting, refused] = [await stash(page), await stash(page)]
  page.markUploadFailed(refused, classifyUploadFailure(401))
  const seen = () => {
    const { pendingUploads, stuckUploads } = page.useUploadJournal()
    // A waiting entry shows up twice, in the plain list and among the pending uploads; a refused
    // one only among the stuck. Hence the three ids expected at the end.
    const owed = [...page.pendingJournalEntries('org'), ...pendingUploads.value, ...stuckUploads.value]
    return owed.map(({ grantId }) => grantId)
  }
  signIn('bob@example.org')
  // The requeue runs before the look. That the refused entry is still stuck once its owner returns
  // shows that it was not touched.
  expect([page.requeueAuthFailures('org'), seen()]).toEqual([0, []])
  signIn('ada@example.org')
  expect(seen()).toEqual([waiting, waiting, refused])
})

test('old entries go only with their files, and those of uploaded files never', async () => {
  const device = newDevice()
  const page = await open(device)
  const [uploaded, kept, gone] = [await stash(page), await stash(page), await stash(page)]
  page.markJournalUploaded(uploaded, 'file-1')
  page.keepJournalLocal(kept)
  page.keepJournalLocal(gone)
  // Now one local entry has its file and the other has not, and the uploaded entry has lost its
  // file too. Only the local one without a file may go.
  device.stash.delete(gone)
  device.stash.delete(uploaded)
  // 721 hours are thirty days and one hour. Only Date is faked, so timers and promises run as
  // usual during the pruning.
  vi.useFakeTimers({ now: Date.now() + 721 * 3_600_000, toFake: ['Date'] })
  await page.pruneUploadJournal()
  vi.useRealTimers()
  expect(page.journalEntries().map(entry => entry.grantId)).toEqual([uploaded, kept])
})

test('a stashed file without an entry is adopted once, under the grant that its folder names', async () => {
  const device = newDevice()
  const grantId = await stash(await open(device))
  // The journal's text is gone while the stash keeps its file. A new page is needed because the
  // old one still remembers the entry.
  device.storage.content.clear()
  const page = await open(device)
  // The calls run one after the other, so the second finds the entry that the first made.
  expect([await page.adoptOrphanStash('org'), await page.adoptOrphanStash('org')]).toEqual([1, 0])
  expect(entryOf(page, grantId)).toMatchObject({ name: 'take.webm', status: 'needs-attention' })
})

// A 413 means a full quota only when the code says so. Status 0 stands for no answer at all and
// may be retried, as may 429, while 403 may not.
test.each([
  [
    { status: 413, code: 'STORAGE_QUOTA_EXCEEDED' },
    { kind: 'quota', retryable: false },
  ],
  [{ status: 413 }, { kind: 'unknown', retryable: false }],
  [{ status: 403 }, { kind: 'auth', retryable: false }],
  [{ status: 0 }, { kind: 'offline', retryable: true, message: 'No connection to Tovu.' }],
  [{ status: 429 }, { kind: 'server', retryable: true }],
  [{ status: 400 }, { kind: 'unknown', retryable: true }],
])('a failure of %o is %o', ({ status, code }: { status: number; code?: string }, expected) => {
  expect(classifyUploadFailure(status, code)).toMatchObject(expected)
})

/*
 * Checks when edits reach the copy on the device and when they reach the cloud, and what happens
 * when either goes wrong. Each test gets a new device and page with a blank project; a stubbed
 * `fetch` notes the requests and replies with whatever `answer` gives at that moment. Time stands
 * still unless a test moves it on, so delays are checked to the millisecond. `edit` queues a
 * snapshot under a title, and that title is later looked for in the vault.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newDevice, openPage, snapshot, titleOf, type Device, type Page } from './testing/device'

const org = 'org-1'
const requests: { method: string; path: string; body: Record<string, unknown>; atMs: number }[] = []
let answer: (path: string) => { status: number; body: object }
let device: Device
let page: Page

beforeEach(async () => {
  requests.length = 0
  answer = () => ({ status: 200, body: { fileId: 'file-1', contentHash: 'hash' } })
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // Keeps what follows "video-editor" in the address, query included, so that tests can tell
    // requests apart by path.
    const path = url.replace(/^.*video-editor/, '')
    const body = JSON.parse((init.body as string) ?? '{}') as Record<string, unknown>
    // The right to edit the new project is asked for as well, and is no save.
    if (!path.endsWith('/lease')) requests.push({ method: init.method ?? '', path, body, atMs: Date.now() })
    const given = answer(path)
    return new Response(JSON.stringify(given.body), { status: given.status })
  })
  device = newDevice()
  page = await openPage(device, { apiBase: 'http://cloud.test' })
  // The clock starts at 0, so `atMs` of a request is also the time since the project was opened.
  vi.useFakeTimers({ now: 0 })
  page.session.openBlank({ projectName: 'Trip', width: 1920, height: 1080, fps: 30 })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const edit = (title: string) => page.session.queueSave(org, () => snapshot(title))
/**
 * Reads the whole copy alone. Changes that were only added behind it don't show here.
 */
const heldTitle = () => titleOf(JSON.parse([...device.vault.values()][0]?.json ?? '{}').composition)

test('a single edit is on the device after 400 ms and in the cloud after 5 s', async () => {
  edit('one')
  await vi.advanceTimersByTimeAsync(399)
  expect(device.vault.size).toBe(0)
  await vi.advanceTimersByTimeAsync(1)
  expect(heldTitle()).toBe('one')
  // 399 + 1 + 4599 + 1 = 5000 ms: the cloud's delay counts from the edit, not from the write to
  // the device.
  await vi.advanceTimersByTimeAsync(4599)
  expect(requests).toHaveLength(0)
  await vi.advanceTimersByTimeAsync(1)
  expect(requests).toHaveLength(1)
  expect(page.session.saveState.value).toBe('saved')
})

test('steady editing never holds back the device copy, nor the cloud for more than 20 s', async () => {
  let lastHeldMs = 0
  for (let ms = 0; ms <= 60_000; ms += 100) {
    edit(String(ms))
    await vi.advanceTimersByTimeAsync(100)
    // The title of an edit is its time, so the difference tells how old the held copy is. Before
    // 400 ms there need not be one.
    if (ms >= 400) lastHeldMs = Math.max(lastHeldMs, ms - Number(heldTitle()))
  }
  expect(lastHeldMs).toBeLessThanOrEqual(400)
  const gaps = requests.map((request, index) => request.atMs - (requests[index - 1]?.atMs ?? 0))
  expect(requests).toHaveLength(3)
  // 100 ms more than the 20 s, as edits and clock move in steps of that length.
  expect(Math.max(...gaps)).toBeLessThanOrEqual(20_100)
})

test('failed saves are retried after 5, 15, 45 and then 120 s, with the newest edit', async () => {
  answer = () => ({ status: 503, body: { error: 'Busy' } })
  edit('one')
  await page.session.flushSave(org)
  expect(page.session.saveError.value).toBe('Busy')
  const failedAtMs = Date.now()
  await vi.advanceTimersByTimeAsync(5000 + 15_000 + 45_000 + 120_000 + 120_000)
  const creates = requests.filter(request => request.method !== 'GET')
  const tries = requests
    .filter(request => request.path.includes('/files?'))
    .map(({ atMs }) => atMs - failedAtMs)
  expect(creates).toHaveLength(1) // it may have landed: the later tries first ask for it
  // The waits added up: 5, 5 + 15, 20 + 45, 65 + 120 and 185 + 120 s after the first failure.
  expect(tries).toEqual([5000, 20_000, 65_000, 185_000, 305_000])
})

test('a conflict stops the cloud and leaves the device copy going', async () => {
  edit('one')
  await page.session.flushSave(org)
  // The answer names neither device nor person, so the general label and null are expected below.
  answer = () => ({ status: 409, body: { code: 'lease_lost' } })
  edit('two')
  await page.session.flushSave(org)
  expect(page.session.takenOver.value).toEqual({ deviceLabel: 'Another device', userName: null })
  expect(page.session.saveError.value).toBe('Another device took over this project')
  const sent = requests.length
  edit('three')
  // Longer than the longest wait between retries, 120 s, so a retry that was still planned would
  // show up.
  await vi.advanceTimersByTimeAsync(200_000)
  expect(requests).toHaveLength(sent)
  expect(heldTitle()).toBe('three')
  expect(page.session.hasUnsyncedWork()).toBe(true)
})

test('while the copy on this device is examined, nothing replaces it, and the last save waits', async () => {
  const goOn = page.session.holdSaving()
  edit('opened from the cloud')
  // Both are started but not awaited yet: they can't end before `goOn`, and waiting here would
  // hang the test.
  const saves = [page.session.vaultNow(), page.session.flushSave(org)] // as when the window closes
  await vi.advanceTimersByTimeAsync(30_000)
  expect(device.vault.size).toBe(0)
  expect(requests).toHaveLength(0)
  goOn()
  await Promise.all(saves)
  expect(heldTitle()).toBe('opened from the cloud')
  expect(requests).toHaveLength(1)
})

test('an edit just before another project opens goes to its own copy alone', async () => {
  edit('one')
  await page.session.flushSave(org)
  edit('last words')
  page.session.openBlank({ projectName: 'Next', width: 1080, height: 1080, fps: 30 })
  // Counted after the switch: from then on no request may follow, neither for the old project nor
  // for the new one, which has no edit.
  const sent = requests.length
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requests).toHaveLength(sent)
  expect([...device.vault.keys()]).toEqual(['file-1'])
  expect(heldTitle()).toBe('last words')
})

test('an edit made while the copy on this device is examined is kept when another project opens', async () => {
  const goOn = page.session.holdSaving()
  edit('last words')
  page.session.openBlank({ projectName: 'Next', width: 1080, height: 1080, fps: 30 })
  goOn()
  // The clock is still a fake one; `waitFor` moves it on by itself between its attempts.
  await vi.waitFor(() => expect(heldTitle()).toBe('last words'))
})

test('an edit made during a save is not replaced by the older copy that the save confirms', async () => {
  edit('one')
  const saving = page.session.flushSave(org)
  // Queued before the save is awaited, so the confirmation of "one" arrives when "two" is already
  // the newest.
  edit('two')
  await saving
  expect(heldTitle()).toBe('two')
})

test('the first save of a project whose folder is gone goes to the library', async () => {
  const { registerFolders } = await import('./folderFallback')
  registerFolders(
    async () => null,
    async () => 'library',
  )
  page.session.project.value.folderId.value = 'gone'
  let creates = 0
  // Refuses the first request and accepts those after it, so a second attempt in the same folder
  // would show as "gone" twice.
  answer = () =>
    creates++ === 0
      ? { status: 404, body: { error: 'That folder no longer exists.' } }
      : { status: 200, body: { fileId: 'file-1', contentHash: 'hash' } }
  edit('one')
  await page.session.flushSave(org)
  expect(requests.map(request => request.body.folderId)).toEqual(['gone', 'library'])
  expect(page.session.projectFileId.value).toBe('file-1')
})

test('an editor that is gone, a variant and a read-only window save nothing', async () => {
  page.session.queueSave(org, () => ({ composition: {} as never, mediaRefs: [] }))
  await page.session.flushSave(org)
  page.session.project.value.readOnly.value = { side: 'cloud', savedAtMs: 0 }
  edit('one')
  // Lifted again before the second edit, so that only the variant mode can hold that one back.
  page.session.project.value.readOnly.value = null
  page.session.project.value.mode.value = 'variant'
  edit('two')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requests).toHaveLength(0)
  expect(device.vault.size).toBe(0)
})

test('between whole copies the device keeps what changed, and reads both as one project', async () => {
  const clip = (label: string) => ({ ...snapshot(label).composition.clips[0], label }) as never
  const held = async () => titleOf((await page.session.readVaultCopy())?.payload.composition)
  edit('one')
  await page.session.flushSave(org)
  const wholeCopy = device.vault.get('file-1')?.json
  // The third argument says what changed. With it the edit is added behind the whole copy at once,
  // without the 400 ms, and `json` stays as it was.
  for (const label of ['two', 'three'])
    page.session.queueSave(org, () => snapshot(label), { clips: [clip(label)] })
  await vi.advanceTimersByTimeAsync(0)
  const copy = device.vault.get('file-1')
  expect(copy?.json).toBe(wholeCopy)
  const foreign = JSON.stringify({ copyId: 'older copy', atMs: 1, change: { clips: [clip('older')] } })
  // Puts a change that belongs to another copy before the real ones and a line that broke off
  // after them. Neither may keep the project from being read.
  if (copy) device.vault.set('file-1', { ...copy, added: `${foreign}\n${copy.added}{"copyId":"bro` })
  expect(await held()).toBe('three')
  // Reading has also written the result back: the changes are now part of the whole copy.
  expect(titleOf(JSON.parse(device.vault.get('file-1')?.json ?? '{}').composition)).toBe('three')
  expect(await held()).toBe('three') // whole again
})

// A last line without a line break is a write that was cut short and costs nothing else. The same
// text with a line break counts as damage, as do zero bytes. The project is still read in each
// case; `isRevision` carries the difference.
test.each([
  { rest: '{"copyId":"bro', isDamaged: false }, // broken off by a crash, as it happens
  { rest: '', isDamaged: false },
  { rest: '{"copyId":"bro\n', isDamaged: true },
  { rest: '\0\0\0\0', isDamaged: true },
])('behind the copy, $rest means damage: $isDamaged', async ({ rest, isDamaged }) => {
  edit('one')
  await page.session.flushSave(org)
  const copy = device.vault.get('file-1')
  if (copy) device.vault.set('file-1', { ...copy, added: `${copy.added ?? ''}${rest}` })
  const held = await page.session.readVaultCopy()
  expect([titleOf(held?.payload.composition), held?.isRevision]).toEqual(['one', isDamaged])
})

test('on a slow disk the device copy never falls further behind than one write', async () => {
  const clip = (label: string) => ({ ...snapshot(label).composition.clips[0], label }) as never
  edit('0')
  await page.session.flushSave(org)
  const { currentEditorShell } = await import('../editorShell')
  const vault = currentEditorShell()?.projectVault
  const add = vault?.add
  if (!vault || !add) throw new Error('no vault')
  let writes = 0
  // Stands in for a slow disk: each line takes 500 ms, while an edit comes every 50.
  vault.add = async (key, line) => {
    writes++
    await new Promise(resolve => setTimeout(resolve, 500))
    return add(key, line)
  }
  let furthestMs = 0
  for (let ms = 50; ms <= 4000; ms += 50) {
    page.session.queueSave(org, () => snapshot(String(ms)), { clips: [clip(String(ms))] })
    await vi.advanceTimersByTimeAsync(50)
    const [held] = [...device.vault.values()]
    // The newest line added tells how far the device has got; 0 stands for the whole copy, before
    // any change was added.
    const last = JSON.parse(held?.added?.trim().split('\n').at(-1) || '{}').change?.clips[0].label ?? 0
    furthestMs = Math.max(furthestMs, ms - Number(last))
  }
  // An edit that just misses one write waits 500 ms for it to end and 500 ms for its own. Fewer
  // than 10 writes for 80 edits means that those waiting go together.
  expect(furthestMs).toBeLessThanOrEqual(1000)
  expect(writes).toBeLessThan(10)
})

test('edits that a disk refused together are not each written as a whole copy', async () => {
  edit('0')
  await page.session.flushSave(org)
  const { currentEditorShell } = await import('../editorShell')
  const vault = currentEditorShell()?.projectVault
  if (!vault?.add) throw new Error('no vault')
  // Resolves to false after 500 ms, which is how the vault says that it didn't take the line; the
  // edit then needs a whole copy.
  vault.add = () => new Promise(resolve => setTimeout(resolve, 500, false))
  const write = vi.spyOn(vault, 'write')
  for (let i = 1; i <= 20; i++) page.session.queueSave(org, () => snapshot(`${i}`), { clips: [] })
  await vi.advanceTimersByTimeAsync(1500)
  expect(write.mock.calls.length).toBeLessThanOrEqual(2) // one for the first edit, one for all that waited
  expect(heldTitle()).toBe('20')
})

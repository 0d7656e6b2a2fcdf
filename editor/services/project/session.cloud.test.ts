// @vitest-environment node
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { compareSyncState } from './syncVerdict'
import { newDevice, openPage, snapshot, titleOf, type Page } from './testing/device'
import { startRealCloud, type RealCloud } from './testing/realCloud'

/**
 * The fields these tests read from an answer about a project. The type argument is a claim about
 * the answer, not a check of it.
 */
interface CloudProject {
  fileId: string
  projectName: string
  composition: ReturnType<typeof snapshot>['composition']
}

/**
 * Tests count project files and vault keys exactly, so each one calls this for a cloud and a
 * device of its own.
 */
async function start() {
  const cloud = await startRealCloud()
  const device = newDevice()
  return { cloud, device, page: await openPage(device, cloud.connection) }
}

/**
 * Leaves the project a draft with no file in the cloud. It gets its file id from the first save
 * whose outcome the page hears of.
 */
function newProject({ session }: Page, projectName = 'Trip') {
  session.openBlank({ projectName, width: 1920, height: 1080, fps: 30 })
}

/**
 * Flushing at once spares the test the five quiet seconds that the saver would otherwise wait. A
 * save that is refused or fails does not reject here, so a test has to look at the session's state
 * or at the cloud afterwards.
 */
async function save({ session }: Page, orgId: string, title: string) {
  session.queueSave(orgId, () => snapshot(title))
  await session.flushSave(orgId)
}

/**
 * Asks the cloud directly instead of through a session, so the answer shows what was really stored
 * and not what a page believes.
 */
function cloudCopy(cloud: RealCloud, fileId: string | null) {
  return cloud.ask<CloudProject>('POST', `/video-editor/open-project/${fileId}`, {})
}

/**
 * Recursive, so that a project that landed in a folder is counted too. Names in this list carry
 * the file extension, whereas projectName does not: "Journey.tmvx" here is "Journey" there.
 */
async function projectFiles(cloud: RealCloud) {
  const { files } = await cloud.ask<{ files: { id: string; displayName: string }[] }>(
    'GET',
    '/files?recursive=true',
  )
  return files.filter(file => file.displayName.endsWith('.tmvx'))
}

/**
 * The end anchor confines this to the request that makes a project. A path that goes on with a
 * file id, as when an existing project is overwritten, does not match.
 */
const create = /^POST .*video-projects$/

/** Copies of a project have its layers, and so have projects begun from the same template. */
function onMainLayer(title: string) {
  // The title varies while the track below keeps the fixed id "main", so two results share their
  // layer even when their contents differ. That likeness is what could make one project be taken
  // for another.
  const { composition, mediaRefs } = snapshot(title)
  const tracks = [{ id: 'main', kind: 'video' as const, label: 'Video', isMain: true }]
  return { composition: { ...composition, tracks }, mediaRefs }
}

/** What a host finds when it compares the device's copy with the opened one. */
async function verdictOf({ session }: Page) {
  // Null when the device holds nothing, and the comparison then gets undefined, null and 0 in
  // place of the copy's values.
  const held = await session.readVaultCopy()
  return compareSyncState({
    heldComposition: held?.payload.composition,
    heldLocalHash: held?.localHash ?? null,
    heldSavedAtMs: held?.savedAtMs ?? 0,
    mark: held?.mark ?? null,
    serverHash: session.serverHash.value,
    serverUpdatedAt: session.serverUpdatedAt.value,
    seededComposition: session.restoredComposition.value,
  })
}

// Goes through the whole life of a project: draft, first save, overwrites, and opening again on a
// second page of the same device.
test('a new project is created by its first save, kept up to date, and opens again', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  // Read before the first save, because the key changes once the project has its file.
  const draftKey = page.session.vaultKey()
  // The second save is queued while the first may still be running. Flush waits for a running
  // save, and by then the file id is known, so "two" overwrites that file instead of making
  // another.
  await Promise.all([save(page, cloud.orgId, 'one'), save(page, cloud.orgId, 'two')])
  await save(page, cloud.orgId, 'three')
  const fileId = page.session.projectFileId.value
  expect(await projectFiles(cloud)).toMatchObject([{ id: fileId }])
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('three')
  // One key is left: the copy was written again under the file id, and the draft's entry must not
  // remain beside it.
  expect([...device.vault.keys()]).toEqual([fileId])
  expect(draftKey).toMatch(/^draft-/)
  expect(page.session.hasUnsyncedWork()).toBe(false)
  expect(await page.session.verifyServerCopy(cloud.orgId)).toBe(true)

  const next = await openPage(device, cloud.connection)
  expect(await next.session.openProject(cloud.orgId, fileId ?? '', 'Trip')).toBeNull()
  expect(next.session.open.value).toBe(true)
  expect(titleOf(next.session.restoredComposition.value)).toBe('three')
  expect(await verdictOf(next)).toBe('in-sync')
  // The first call holds saving and the second ends the hold at once. Giving back the right resets
  // the state only if it was "error", so "saved" has to survive.
  next.session.holdSaving()()
  expect(next.session.saveState.value).toBe('saved') // and not "Not saved yet"
})

// A save writes the vault before it sends anything. That order is why "two" is on the device
// although the cloud can't be reached.
test('while the cloud is stopped the device keeps every edit, and the next save brings them up', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  await cloud.stop()
  await save(page, cloud.orgId, 'two')
  const { session } = page
  expect(session.saveState.value).toBe('error')
  expect(session.serverBehindSince.value).not.toBeNull()
  expect(titleOf((await session.readVaultCopy())?.payload.composition)).toBe('two')
  await cloud.restart()
  // Nothing is queued again here. The failed save put its payload back as pending, so a flush
  // alone is enough to send "two".
  await session.flushSave(cloud.orgId)
  expect(session.saveState.value).toBe('saved')
  expect(session.serverBehindSince.value).toBeNull()
  expect(titleOf((await cloudCopy(cloud, session.projectFileId.value)).composition)).toBe('two')
})

// When the answer to "two" is lost, the session still bases its saves on the content hash it got
// with "one". A cloud that has moved on to "two" then looks like one that somebody else changed,
// and the saver must not end up stale because of it.
test('a save whose answer got lost is no conflict, also when edits followed', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  cloud.network.losesAnswersTo = /^PUT/
  await save(page, cloud.orgId, 'two')
  await save(page, cloud.orgId, 'three')
  cloud.network.losesAnswersTo = null
  await save(page, cloud.orgId, 'four')
  expect(page.session.saveRight.value.is).toBe('saving')
  expect(page.session.saveState.value).toBe('saved')
  expect(titleOf((await cloudCopy(cloud, page.session.projectFileId.value)).composition)).toBe('four')
})

// The two cases lie on either side of the moment at which the page learns its file id. In both the
// cloud has the project while the device still keeps it under the draft's key.
test.each(['before', 'after'])(
  'a page that dies just %s it hears of its first save leaves one project',
  async when => {
    const { cloud, device, page } = await start()
    newProject(page)
    const draftKey = page.session.vaultKey()
    if (when === 'before') cloud.network.losesAnswersTo = /^POST .*video-projects$/
    // A sync watcher runs inside the assignment of the file id. The page thus dies before the
    // saver has noted the hash as confirmed or moved the vault copy to its new key; a deferred
    // watcher would let some of that happen first.
    watch(page.session.projectFileId, page.kill, { flush: 'sync' })
    await save(page, cloud.orgId, 'one')
    // Needed for the "before" case, where the watcher has no file id to react to.
    page.kill()
    cloud.network.losesAnswersTo = null

    const next = await openPage(device, cloud.connection)
    // Opened by the draft's key, the only one this device knows, although the file exists in the
    // cloud by now.
    expect(await next.session.openKept(cloud.orgId, draftKey)).toBeNull()
    expect(titleOf(next.session.restoredComposition.value)).toBe('one')
    // The device holds no confirmation of "one", so the work counts as unsynced even though the
    // cloud has the same content.
    expect(next.session.hasUnsyncedWork()).toBe(true)
    await save(next, cloud.orgId, 'two')
    const files = await projectFiles(cloud)
    expect(files).toHaveLength(1)
    expect(next.session.projectFileId.value).toBe(files[0]?.id)
    expect(titleOf((await cloudCopy(cloud, next.session.projectFileId.value)).composition)).toBe('two')
    expect([...device.vault.keys()]).toEqual([files[0]?.id])
  },
)

test('a page killed during a save leaves its edits on the device, to be recovered', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  // Keeps the request on its way long enough for the page to be killed first.
  cloud.network.delayMs = 50
  page.session.queueSave(cloud.orgId, () => snapshot('two'))
  // Not awaited on purpose. Flush does not wait when no save is running, and the first vault write
  // in a row starts at once, so the copy gets out before the kill in the next statement.
  void page.session.flushSave(cloud.orgId)
  page.kill() // the copy has left the page, the request has not
  cloud.network.delayMs = 0

  const next = await openPage(device, cloud.connection)
  await next.session.openProject(cloud.orgId, fileId, 'Trip')
  expect(titleOf(next.session.restoredComposition.value)).toBe('one')
  // The cloud still has "one", the state last confirmed to this device, and only the vault went
  // further. Had the cloud changed as well, the verdict would be "diverged".
  expect(await verdictOf(next)).toBe('local-ahead')
  const held = await next.session.readVaultCopy()
  expect(titleOf(held?.payload.composition)).toBe('two')
  if (held) await next.session.reloadWith(cloud.orgId, held.payload.composition)
  expect(titleOf(next.session.restoredComposition.value)).toBe('two')
})

// Both windows start from "one". The other window's save moves the cloud on, while the first one
// still sends the hash it got with "one" as its base, and that mismatch is reported as a conflict.
test('two windows of one device: the later save asks and never overwrites', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  const other = await openPage(device, cloud.connection)
  await other.session.openProject(cloud.orgId, fileId, 'Trip')
  await save(other, cloud.orgId, 'from the other window')

  await save(page, cloud.orgId, 'from the first window')
  const { session } = page
  expect(session.saveRight.value).toEqual({ is: 'stale', choice: null })
  expect(session.saveError.value).toBe('This project changed somewhere else while you were editing')
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('from the other window')
  // While the right to save is stale, a flush ends at the vault, so this edit must leave the
  // cloud's copy untouched.
  await save(page, cloud.orgId, 'still editing')
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('from the other window')
  expect(session.hasUnsyncedWork()).toBe(true)

  // The fork gets a file of its own, which lets this window save again without anyone deciding
  // about the original.
  const fork = await session.forkIntoNewProject(cloud.orgId, 'Trip v2', () => snapshot('still editing'))
  expect(fork).toBeNull()
  await save(page, cloud.orgId, 'in the copy')
  expect(session.saveState.value).toBe('saved')
  expect(titleOf((await cloudCopy(cloud, session.projectFileId.value)).composition)).toBe('in the copy')
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('from the other window')
})

test('another device is refused the project, may take it over, and stops the first one', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  page.session.close()
  // The same page may open the project again: a device is not refused because of its own earlier
  // session.
  expect(await page.session.openProject(cloud.orgId, fileId, 'Trip')).toBeNull()

  const other = await openPage(newDevice(), cloud.connection)
  // Null means that no error occurred, not that the project is open. The refusal shows in
  // heldElsewhere while open stays false.
  expect(await other.session.openProject(cloud.orgId, fileId, 'Trip')).toBeNull()
  expect(other.session.open.value).toBe(false)
  expect(other.session.heldElsewhere.value).toMatchObject({ fileId, name: 'Trip' })
  await other.session.openProject(cloud.orgId, fileId, 'Trip', { takeover: true })
  await save(other, cloud.orgId, 'taken')

  // The first page hears of the takeover only through the answer to this save, which turns its
  // right to save into "lost".
  await save(page, cloud.orgId, 'too late')
  expect(page.session.takenOver.value).not.toBeNull()
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('taken')
  expect(await page.session.reclaim(cloud.orgId)).toBeNull()
  expect(page.session.saveRight.value).toEqual({ is: 'stale', choice: null }) // what the other one saved comes first
})

test('a cancelled open changes nothing and leaves the project free for others', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  // Without this the other device would be refused for the lease, and there would be no opening to
  // cancel.
  await page.session.releaseLease(cloud.orgId, fileId)
  const other = await openPage(newDevice(), cloud.connection)
  cloud.network.delayMs = 100
  const opening = other.session.openProject(cloud.orgId, fileId, 'Trip')
  // Cancelling before the request is out would test less: the cloud has to be asked already, so
  // that a lease may have been taken that must be given back.
  await vi.waitFor(() => expect(cloud.network.sent.some(sent => sent.includes('/open-project/'))).toBe(true))
  other.session.cancelOpen()
  expect(await opening).toBeNull()
  expect(other.session.open.value).toBe(false)
  expect(other.session.projectFileId.value).toBeNull()
  // Polled, because the lease is given back in the background after the cancelled open has already
  // answered.
  await vi.waitFor(async () => {
    expect(await cloud.ask('GET', `/video-editor/video-projects/${fileId}/lease`)).toEqual({ holder: null })
  })
})

// A text is the reason for the refusal and null means success. The second attempt shows that the
// failed one leaves nothing behind that blocks it.
test('a refused visibility goes back to what it was', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  cloud.network.refusesWith = 500
  expect(await page.session.setVisibility(cloud.orgId, 'public')).toBe('Not now')
  expect(page.session.visibility.value).toBe('org_only')
  cloud.network.refusesWith = null
  expect(await page.session.setVisibility(cloud.orgId, 'public')).toBeNull()
  expect(page.session.visibility.value).toBe('public')
})

test('what another window saved is taken up, except over edits of its own', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  const other = await openPage(device, cloud.connection)
  await other.session.openProject(cloud.orgId, fileId, 'Trip')
  await save(other, cloud.orgId, 'two')

  const { session } = page
  // Queued but not flushed, so this edit is pending when the refresh arrives and a plain refresh
  // has to give way to it.
  session.queueSave(cloud.orgId, () => snapshot('mine'))
  await session.openProject(cloud.orgId, fileId, 'Trip', { refresh: true })
  expect(session.restoredComposition.value).toBeNull() // still the new project that was begun here
  // With "discard" the editor takes the cloud's version in spite of the pending edit. The vault
  // still has "mine" afterwards, so what was given up on screen is not gone from the device.
  await session.openProject(cloud.orgId, fileId, 'Trip', { refresh: 'discard' })
  expect(titleOf(session.restoredComposition.value)).toBe('two')
  expect(titleOf((await session.readVaultCopy())?.payload.composition)).toBe('mine')
  expect(session.open.value).toBe(true)
  expect(session.reloading.value).toBe(false)
})

test('a project that is left for another one is closed and saved first', async () => {
  const { cloud, page } = await start()
  const { session } = page
  newProject(page, 'First')
  await save(page, cloud.orgId, 'one')
  const first = session.projectFileId.value ?? ''
  await session.leave()
  newProject(page, 'Second')
  await save(page, cloud.orgId, 'other')
  // Left unflushed, so it can reach the cloud only if opening the other project saves this one
  // first.
  session.queueSave(cloud.orgId, () => snapshot('last words'))
  const second = session.projectFileId.value
  const openStates: boolean[] = []
  // Sync, to record each change by itself. A batched watcher compares values later and would miss
  // a false that is followed by true in the same tick.
  watch(session.open, isOpen => openStates.push(isOpen), { flush: 'sync' })

  expect(await session.openProject(cloud.orgId, first, 'First')).toBeNull()
  expect(openStates).toEqual([false, true]) // or the editor would go on showing the second one
  expect(titleOf((await cloudCopy(cloud, second)).composition)).toBe('last words')
  // Saving the second project is not enough: its lease must be free too, or other devices would be
  // refused a project that nobody has open.
  expect(await cloud.ask('GET', `/video-editor/video-projects/${second}/lease`)).toEqual({ holder: null })
})

test('a save that gets no answer holds nobody up, and makes one project when it does', async () => {
  const { cloud, page } = await start()
  const { session } = page
  newProject(page, 'First')
  // The request that makes the project now hangs until letGo, so its save neither succeeds nor
  // fails.
  cloud.network.holds = /^POST .*video-projects$/
  session.queueSave(cloud.orgId, () => snapshot('one'))
  const draftKey = session.vaultKey()
  await session.leave()
  newProject(page, 'Second')
  expect(session.projectName.value).toBe('Second')

  // The draft is opened from the device under its old key while its first request is still
  // unanswered.
  expect(await session.openProject(cloud.orgId, draftKey, 'First')).toBeNull()
  expect(titleOf(session.restoredComposition.value)).toBe('one')
  // Cleared before the next save, or that save's request could be held as well. The request that
  // hangs already stays held until letGo.
  cloud.network.holds = null
  // Started while the first request is still open. Both belong to the same draft, and together
  // they must end in one file.
  const saving = save(page, cloud.orgId, 'two')
  cloud.network.letGo()
  await saving
  expect(await projectFiles(cloud)).toHaveLength(1)
  expect(titleOf((await cloudCopy(cloud, session.projectFileId.value)).composition)).toBe('two')
})

test('without a connection a project stays with the device that took it, and can be reclaimed later', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const { session } = page
  const other = await openPage(newDevice(), cloud.connection)
  await other.session.openProject(cloud.orgId, session.projectFileId.value ?? '', 'Trip', { takeover: true })
  await save(page, cloud.orgId, 'too late')
  // Stopped only after the refused save, so the page already knows that it lost the project when
  // it tries to get it back.
  await cloud.stop()
  // The apostrophe is the typographic one, as in the message; a straight one would not match.
  expect(await session.reclaim(cloud.orgId)).toContain('can’t be reached')
  expect(session.takenOver.value).not.toBeNull()
  await cloud.restart()
  expect(await session.reclaim(cloud.orgId)).toBeNull()
  expect(session.takenOver.value).toBeNull()
})

test('a compared version becomes the project, unless another device saved meanwhile', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  const { session } = await openPage(device, cloud.connection)
  const { composition } = snapshot('mine')
  // The const assertion keeps "local" a literal type instead of widening it to string.
  const side = { orgId: cloud.orgId, fileId, projectName: 'Trip', side: 'local', composition } as const
  await session.openReadOnly(side)
  // Saved after the comparison was opened. The adoption still carries the base hash from before,
  // so the cloud refuses it and "unseen" stays.
  await save(page, cloud.orgId, 'unseen')
  expect(await session.adoptThisVersion(cloud.orgId, () => snapshot('mine'))).toContain('while you compared')
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('unseen')
  expect(session.readOnly.value).not.toBeNull()

  // Opening the comparison again takes up the cloud's new state as the base, and so the same
  // adoption now goes through.
  await session.openReadOnly(side)
  expect(await session.adoptThisVersion(cloud.orgId, () => snapshot('mine'))).toBeNull()
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('mine')
  expect(session.readOnly.value).toBeNull()
  expect(titleOf((await session.readVaultCopy())?.payload.composition)).toBe('mine') // or it would be asked again
  // Adopting replaces the vault's copy, and the copy it displaces goes into the device's history
  // instead of being lost.
  expect(titleOf(JSON.parse(device.history.at(-1) ?? '').composition)).toBe('unseen')
})

test('a project that was closed does not come back when a refresh arrives late', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  const other = await openPage(device, cloud.connection)
  await other.session.openProject(cloud.orgId, fileId, 'Trip')
  await save(other, cloud.orgId, 'two')
  // Not awaited, so that the close in the next statement comes before the answer.
  const refreshing = page.session.openProject(cloud.orgId, fileId, 'Trip', { refresh: 'discard' })
  page.session.close()
  expect(await refreshing).toBeNull()
  expect(page.session.open.value).toBe(false)
  expect(page.session.reloading.value).toBe(false)
})

test('a copy that the cloud lost or can not read gives way to the one of this device', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  cloud.damageFiles()
  const { session } = await openPage(device, cloud.connection)
  expect(await session.openProject(cloud.orgId, fileId, 'Trip')).toBeNull()
  // A damaged project gives no error text either. The session names it in damagedInCloud, and the
  // device's copy is then opened by a separate call with the same file id.
  expect(session.damagedInCloud.value).toMatchObject({ fileId, name: 'Trip' })
  expect(await session.openKept(cloud.orgId, fileId)).toBeNull()
  expect(titleOf(session.restoredComposition.value)).toBe('one')
  // The content equals what the cloud confirmed earlier. It must be sent all the same, because the
  // stored file is unreadable, so an equal hash is no reason to skip a save.
  session.queueSave(cloud.orgId, () => snapshot('one'))
  await session.flushSave(cloud.orgId)
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('one')
})

test('a name given elsewhere stays, and so does one given here', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const { session } = page
  const fileId = session.projectFileId.value ?? ''
  const nameInCloud = async () => (await cloudCopy(cloud, fileId)).projectName
  // Renames the file behind the session's back. The next save leaves out projectName, since
  // nothing was renamed here, and takes over the name that comes with the answer.
  await cloud.ask('PATCH', `/files/${fileId}`, { displayName: 'Journey.tmvx' })
  await save(page, cloud.orgId, 'two')
  expect([await nameInCloud(), session.projectName.value]).toEqual(['Journey', 'Journey'])
  // After a rename in this session the save does send projectName, and the local name wins.
  session.rename('Voyage')
  await save(page, cloud.orgId, 'three')
  expect(await nameInCloud()).toBe('Voyage')
})

test('a project that was deleted elsewhere is not tried for ever, and can go on as a new one', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const { session } = page
  const deleted = session.projectFileId.value
  await cloud.ask('DELETE', `/video-editor/video-projects/${deleted}`)
  await save(page, cloud.orgId, 'two')
  expect(session.saveRight.value.is).toBe('gone')
  // The count is compared after another flush. Once the right to save is "gone", a flush writes at
  // most to the vault, so no further request may appear.
  const sent = cloud.network.sent.length
  await session.flushSave(cloud.orgId)
  expect(cloud.network.sent).toHaveLength(sent)

  // Makes the project a draft again under a new key. The edit "two" is still pending from the
  // refused save, so the flush that follows creates a new file with it.
  await session.keepAsNew()
  await session.flushSave(cloud.orgId)
  const fileId = session.projectFileId.value
  expect(fileId).not.toBe(deleted)
  expect(titleOf((await cloudCopy(cloud, fileId)).composition)).toBe('two')
  expect([...device.vault.keys()]).toEqual([fileId])
})

/** Node.js has none. */
function stubLocks() {
  // Holds the latest turn of each lock name, so a new request can queue behind it.
  const turns = new Map<string, Promise<unknown>>()
  async function request(name: string, ...rest: unknown[]) {
    // The callback is the last argument, whether or not options stand before it.
    const work = rest.pop() as (lock: object | null) => Promise<unknown>
    const before = turns.get(name)
    // A request with options does not wait: if the lock is taken, its callback gets null at once.
    // The options themselves are not read, so passing any has this effect.
    if (before && rest.length > 0) return work(null)
    const turn = Promise.resolve(before).then(() => work({}))
    turns.set(name, turn)
    // Removes the entry only if no later request has replaced it; otherwise a newcomer would
    // overtake the one that is waiting.
    return turn.finally(() => turns.get(name) === turn && turns.delete(name))
  }
  vi.stubGlobal('navigator', { locks: { request } })
}

test('while a deleted project goes on as a new one, nobody else sends it, and a full disk loses nothing', async () => {
  const { cloud, device, page } = await start()
  stubLocks()
  const { session } = page
  const { sendDrafts } = await import('./drafts')
  // Run twice, each time ending with a project whose file was deleted and whose edit "two" is
  // pending.
  const loseFile = async () => {
    newProject(page)
    await save(page, cloud.orgId, 'one')
    await cloud.ask('DELETE', `/video-editor/video-projects/${session.projectFileId.value}`)
    await save(page, cloud.orgId, 'two')
  }
  await loseFile()
  await session.keepAsNew()
  // The draft belongs to the page that is about to save it, so it is counted as left and not sent.
  // Sending it here as well could make a second project.
  expect(await sendDrafts(cloud.orgId, async () => 'root')).toEqual({ sent: 0, left: 1 })
  await session.flushSave(cloud.orgId)
  expect(await projectFiles(cloud)).toHaveLength(1)

  await loseFile()
  const kept = session.vaultKey()
  const { currentEditorShell } = await import('../editorShell')
  const vault = currentEditorShell()?.projectVault
  // A false answer means that the copy was not written, as on a full disk.
  if (vault) vault.write = () => Promise.resolve(false)
  const keeping = session.keepAsNew()
  // Begins another project while the former one is still being kept. The vault's old copy is
  // forgotten only after the new one was written, so with failing writes the entry under the
  // former key has to stay.
  newProject(page, 'Next')
  await keeping
  expect(titleOf(JSON.parse(device.vault.get(kept)?.json ?? '{}').composition)).toBe('two')
})

test('a project that only this device has is not deleted while another window has yet to save it', async () => {
  const { cloud, device, page } = await start()
  stubLocks()
  newProject(page, 'Trip')
  // The first save fails, which leaves the project in this device's vault alone.
  cloud.network.refusesWith = 503
  await save(page, cloud.orgId, 'one')
  const draftKey = page.session.vaultKey()
  page.session.close()
  const other = await openPage(device, cloud.connection)
  expect(await other.session.deleteKept(cloud.orgId, draftKey)).toContain('open in another window')
  cloud.network.refusesWith = null
  // Closing did not drop the pending edit: this flush still creates the file. That is why the
  // deletion from the other window had to be refused.
  await page.session.flushSave(cloud.orgId)
  expect(await projectFiles(cloud)).toHaveLength(1)
})

test('a draft whose save gets no answer is not waited for without end', async () => {
  const { cloud, page } = await start()
  stubLocks()
  const { session } = page
  newProject(page, 'First')
  cloud.network.holds = /^POST .*video-projects$/
  session.queueSave(cloud.orgId, () => snapshot('one'))
  const draftKey = session.vaultKey()
  await session.leave()
  newProject(page, 'Second')
  const { sendDrafts } = await import('./drafts')
  const findFolder = vi.fn<() => Promise<string>>().mockResolvedValue('root')
  const sending = sendDrafts(cloud.orgId, findFolder)
  // Once the folder was found, sending is under way, so the open below really meets a draft that
  // is being sent.
  await vi.waitFor(() => expect(findFolder).toHaveResolved())
  expect(await session.openProject(cloud.orgId, draftKey, 'First')).toContain('still being saved')
  cloud.network.letGo()
  await sending
  expect(await projectFiles(cloud)).toHaveLength(1)
  // The same call that was refused while the request hung succeeds once it is answered.
  expect(await session.openProject(cloud.orgId, draftKey, 'First')).toBeNull()
  expect(titleOf(session.restoredComposition.value)).toBe('one')
})

test('an answer that a save from here overtook changes neither the name nor the project', async () => {
  const { cloud, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const { session } = page
  cloud.network.holds = /open-project/
  const refreshing = session.openProject(cloud.orgId, session.projectFileId.value ?? '', 'Trip', {
    refresh: true,
  })
  // The refresh must have left before the rename and the save, so that its answer is older than
  // both.
  await vi.waitFor(() => expect(cloud.network.sent.at(-1)).toContain('/open-project/'))
  session.rename('Holiday')
  await save(page, cloud.orgId, 'two')
  cloud.network.letGo()
  await refreshing
  // Null shows that the late answer was not loaded into the editor, and "Holiday" that it did not
  // undo the rename.
  expect([session.projectName.value, session.restoredComposition.value]).toEqual(['Holiday', null])
})

test('edits of a deleted project are asked about when it comes back and another device has saved it', async () => {
  const { cloud, device, page } = await start()
  newProject(page)
  await save(page, cloud.orgId, 'one')
  const fileId = page.session.projectFileId.value ?? ''
  await cloud.ask('DELETE', `/video-editor/video-projects/${fileId}`)
  page.session.queueSave(cloud.orgId, () => snapshot('mine'))
  // Writes to the vault alone, so this page dies without having learnt that the file was deleted.
  await page.session.vaultNow()
  page.kill()

  const next = await openPage(device, cloud.connection)
  expect(await next.session.openProject(cloud.orgId, fileId, 'Trip')).toBeNull()
  expect(next.session.saveRight.value.is).toBe('gone')
  next.session.rename('Journey')
  next.session.queueSave(cloud.orgId, () => snapshot('mine, too'))
  await next.session.leave()

  // The file comes back under the same id, so the device's copy and the cloud's can be compared
  // again.
  await cloud.ask('POST', `/files/${fileId}/restore`, {})
  const other = await openPage(newDevice(), cloud.connection)
  await other.session.openProject(cloud.orgId, fileId, 'Trip', { takeover: true })
  await save(other, cloud.orgId, 'theirs')
  // Frees the project, or the first device would be refused before any comparison.
  await other.session.releaseLease(cloud.orgId, fileId)

  const last = await openPage(device, cloud.connection)
  await last.session.openProject(cloud.orgId, fileId, 'Trip')
  // Both sides moved on from "one": the device to "mine, too", the cloud to "theirs". This is
  // recognized only because the mark of the last agreement outlived the time without a file.
  expect(await verdictOf(last)).toBe('diverged')
  const held = await last.session.readVaultCopy()
  expect(titleOf(held?.payload.composition)).toBe('mine, too')
  // The rename made while the file was gone is kept with the copy, together with the cloud's name
  // that it replaced.
  expect([held?.renamedFrom, held?.projectName]).toEqual(['Trip', 'Journey'])
})

// The first case loses the answers to overwrites too, because its pattern allows one more path
// segment. The other two shift the clock by 18,000,000 ms, which is five hours, and by 1e11 ms, a
// little over three years. A project must be recognized as already made whatever this device
// believes the time to be.
test.each([
  {
    when: 'the answers to its first saves get lost',
    lost: /^(POST|PUT) .*video-projects(\/[^/]+)?$/,
    aheadMs: 0,
  },
  {
    when: 'the clock of this device is hours ahead',
    lost: /^POST .*video-projects$/,
    aheadMs: 5 * 3_600_000,
  },
  { when: 'the clock of this device is years ahead', lost: /^POST .*video-projects$/, aheadMs: 1e11 },
])('a new project is made once when $when', async ({ lost, aheadMs }) => {
  const { cloud, page } = await start()
  // Taken before the spy replaces it; calling Date.now inside the mock would call the mock itself
  // without end.
  const now = Date.now
  if (aheadMs) vi.spyOn(Date, 'now').mockImplementation(() => now() + aheadMs)
  newProject(page)
  cloud.network.losesAnswersTo = lost
  await save(page, cloud.orgId, 'one')
  await save(page, cloud.orgId, 'two')
  cloud.network.losesAnswersTo = null
  await save(page, cloud.orgId, 'three')
  vi.restoreAllMocks()
  const files = await projectFiles(cloud)
  expect(files).toHaveLength(1)
  expect(page.session.projectFileId.value).toBe(files[0]?.id)
  expect(titleOf((await cloudCopy(cloud, files[0]?.id ?? '')).composition)).toBe('three')
})

test.each(['open', 'closed'])(
  'a new project that another device edits before this one hears of it stays one, and is asked about when %s',
  async state => {
    const { cloud, device, page } = await start()
    const { session } = page
    newProject(page)
    const draftKey = session.vaultKey()
    cloud.network.losesAnswersTo = /^POST .*video-projects$/
    // The file now exists in the cloud while this page still takes its project for a draft.
    await save(page, cloud.orgId, 'one')
    cloud.network.losesAnswersTo = null
    const [file] = await projectFiles(cloud)
    const other = await openPage(newDevice(), cloud.connection)
    await other.session.openProject(cloud.orgId, file?.id ?? '', 'Trip')
    expect(other.session.open.value).toBe(true)

    if (state === 'open') {
      // Trying the first save again leads to the file that was made already, which the other
      // device holds by now. The page loses the right to save instead of making a second file.
      await save(page, cloud.orgId, 'mine')
      expect(session.takenOver.value).not.toBeNull()
      expect(await session.reclaim(cloud.orgId)).toBeNull()
    } else {
      session.queueSave(cloud.orgId, () => snapshot('mine'))
      await session.vaultNow()
      page.kill()
      const next = await openPage(device, cloud.connection)
      const { sendDrafts } = await import('./drafts')
      // Counted as sent although no second file appears: the draft is matched with the one that
      // its lost answer was about.
      expect(await sendDrafts(cloud.orgId, async () => 'root')).toEqual({ sent: 1, left: 0 })
      await next.session.openProject(cloud.orgId, draftKey, 'Trip', { takeover: true })
      // The other device opened the project but saved nothing, so the cloud is still at "one" and
      // only this device went further.
      expect(await verdictOf(next)).toBe('local-ahead')
    }
    expect(await projectFiles(cloud)).toHaveLength(1)
    expect([...device.vault.keys()]).toEqual([file?.id])
  },
)

test('a new project whose save goes through just as it is opened again stays one', async () => {
  const { cloud, page } = await start()
  const { session } = page
  newProject(page)
  const draftKey = session.vaultKey()
  cloud.network.losesAnswersTo = /^POST .*video-projects$/
  await save(page, cloud.orgId, 'one')
  session.close()
  // Kept before the stub takes its place, so that all other requests still reach the cloud.
  const ask = globalThis.fetch
  let isFirst = true
  vi.stubGlobal('fetch', (...[input, init]: Parameters<typeof fetch>) => {
    // Only the first file listing fails. Later listings and all other requests pass through
    // unchanged.
    if (!isFirst || !String(input).includes('/files?')) return ask(input, init)
    isFirst = false
    return Promise.reject(new TypeError('The connection was cut'))
  })
  expect(await session.openProject(cloud.orgId, draftKey, 'Trip')).toBeNull()
  cloud.network.losesAnswersTo = null
  await save(page, cloud.orgId, 'two')
  // The flag proves that the listing was really cut off; without that, the test could pass without
  // having met the trouble it is about.
  expect([isFirst, await projectFiles(cloud)]).toMatchObject([false, [{ id: session.projectFileId.value }]])
})

// In the second case the title stays "Trip", so the composition equals that of the copy and only
// the name "Journey" tells the two projects apart.
test.each([
  { when: 'the request that makes it fails', title: 'edited', trouble: { refuses: create } },
  { when: 'it only got another name', title: 'Trip', trouble: { refuses: create } },
  { when: 'the answer gets lost', title: 'edited', trouble: { losesAnswersTo: create } },
])('a deleted project goes on as one new project beside its copy when $when', async ({ title, trouble }) => {
  const { cloud, device, page } = await start()
  const { session } = page
  const edit = (text: string) => session.queueSave(cloud.orgId, () => onMainLayer(text))
  newProject(page)
  edit('Trip')
  await session.flushSave(cloud.orgId)
  // Same title and same layer as the original, which makes this the project most easily mistaken
  // for the one that goes on.
  const copy = { projectName: 'Trip-copy-1', ...onMainLayer('Trip') }
  const { fileId: copyId } = await cloud.ask<CloudProject>('POST', '/video-editor/video-projects', copy)
  await cloud.ask('DELETE', `/video-editor/video-projects/${session.projectFileId.value}`)
  session.rename('Journey')
  edit(title)
  // This save finds the file deleted, which is the state that keepAsNew starts from.
  await session.flushSave(cloud.orgId)
  await session.keepAsNew()
  Object.assign(cloud.network, trouble)
  await session.flushSave(cloud.orgId)
  expect(session.saveState.value).toBe('error')
  // Read after keepAsNew, since the project has a new draft key from then on.
  const draftKey = session.vaultKey()
  page.kill()

  Object.assign(cloud.network, { refuses: null, losesAnswersTo: null })
  const next = await openPage(device, cloud.connection)
  await next.session.openProject(cloud.orgId, draftKey)
  next.session.queueSave(cloud.orgId, () => onMainLayer('last words'))
  await next.session.flushSave(cloud.orgId)
  // The copy must keep both its name and its content; a save that took it for the draft's own file
  // would have put "last words" there.
  expect(await cloudCopy(cloud, copyId)).toMatchObject({ projectName: 'Trip-copy-1' })
  expect(titleOf((await cloudCopy(cloud, copyId)).composition)).toBe('Trip')
  const files = await projectFiles(cloud)
  // Sorted, so that the check does not depend on the order of the listing.
  expect(files.map(({ displayName }) => displayName).sort()).toEqual(['Journey.tmvx', 'Trip-copy-1.tmvx'])
  const { projectFileId } = next.session
  expect(titleOf((await cloudCopy(cloud, projectFileId.value)).composition)).toBe('last words')
})

test('a new project never takes the place of a copy that another device made of it', async () => {
  const { cloud, page } = await start()
  const { session } = page
  newProject(page)
  session.queueSave(cloud.orgId, () => onMainLayer('main')) // called like its layer
  // The project is made, but this page does not hear of it and goes on with a draft.
  cloud.network.losesAnswersTo = create
  await session.flushSave(cloud.orgId)
  cloud.network.losesAnswersTo = null

  const library = (await openPage(newDevice(), cloud.connection)).useProjectLibrary()
  await library.refresh()
  // A separate array, so the entries to copy and then remove stay the same when the library's own
  // list changes.
  const original = [...library.entries.value]
  library.copy(original)
  expect(await library.paste()).toBeNull()
  // With the original removed, the copy is the one project left that resembles the draft. The next
  // save must make a new file rather than adopt it.
  expect(await library.remove(original)).toBeNull()

  session.queueSave(cloud.orgId, () => onMainLayer('two'))
  await session.flushSave(cloud.orgId)
  const files = await projectFiles(cloud)
  const titles = await Promise.all(
    files.map(async ({ id, displayName }) => [
      displayName,
      titleOf((await cloudCopy(cloud, id)).composition),
    ]),
  )
  // Compared by name, so the order of the files does not matter. The copy keeps "main", and the
  // edit "two" stands in a new file called "Trip".
  expect(Object.fromEntries(titles)).toEqual({ 'Trip-copy-1.tmvx': 'main', 'Trip.tmvx': 'two' })
})

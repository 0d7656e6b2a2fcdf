// @vitest-environment node
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { freeCopyName, freeFolderName } from './library/itemNames'
import type { LibraryEntry } from './library/libraryEntry'
import { newDevice, openPage, snapshot, titleOf, type Page } from './testing/device'
import { startRealCloud, type RealCloud } from './testing/realCloud'

/**
 * Gives each test a cloud, a device and a page of its own, with the library refreshed once, so
 * that the root folder is known before a test reads it. What a test then makes in the cloud alone
 * shows only after another listing.
 */
async function start() {
  const cloud = await startRealCloud()
  const device = newDevice()
  const page = await openPage(device, cloud.connection)
  const library = page.useProjectLibrary()
  await library.refresh()
  // Searches the list as it is at the moment of the call, and throws when the name is not there,
  // so that a test stops at the missing entry and does not pass undefined on.
  const named = (name: string): LibraryEntry => {
    const entry = library.entries.value.find(listed => listed.name === name)
    if (!entry) throw new Error(`${name} is not listed`)
    return entry
  }
  const names = () => library.entries.value.map(entry => entry.name)
  return { cloud, device, page, library, named, names }
}

/**
 * Makes a project straight in the cloud, past the page's session, so that the device keeps no
 * draft of it and the library learns of it by listing alone.
 */
async function addProject(cloud: RealCloud, projectName: string, folderId: string | null) {
  const body = { projectName, folderId, visibility: 'org_only', exportSettings: {}, ...snapshot(projectName) }
  await cloud.ask('POST', '/video-editor/video-projects', body)
}

test('folders and projects are made, renamed, copied, moved and deleted', async () => {
  const { cloud, library, named, names } = await start()
  const root = library.rootFolderId.value
  expect(library.path.value).toEqual([{ id: root, name: 'Video Projects' }])
  await addProject(cloud, 'Trip', root)
  expect(await library.createFolder('')).toBeNull()
  expect(await library.createFolder('new folder')).toBeNull()
  // The empty wish became "New folder". The second wish differs from it only in case, so it counts
  // as taken and gets a 2, but keeps its own spelling. Trip shows without a refresh because a
  // change ends with a new listing.
  expect(names()).toEqual(['New folder', 'new folder 2', 'Trip'])

  library.copy([named('Trip')])
  expect(await library.paste()).toBeNull()
  // Copying leaves the clipboard filled, so a second paste works; it finds Trip-copy-1 taken and
  // goes on to 2.
  expect(await library.paste()).toBeNull()
  expect(names()).toEqual(expect.arrayContaining(['Trip', 'Trip-copy-1', 'Trip-copy-2']))
  expect(await library.rename(named('Trip-copy-1'), 'Journey')).toBeNull()
  expect(await library.moveInto([named('Journey')], named('New folder').id)).toBeNull()

  // a folder's copy holds whole projects, not the folders they are kept in
  library.copy([named('New folder')])
  // A name given to paste is used as it stands when a single entry is pasted, so no "-copy-1" is
  // added here.
  expect(await library.paste('Copied')).toBeNull()
  await library.openFolder(named('Copied'))
  expect(library.entries.value).toMatchObject([{ kind: 'project', name: 'Journey' }])
  library.cut([named('Journey')])
  await library.goBack()
  expect(await library.paste()).toBeNull()
  // A cut is used up by the paste that moved it, unlike the copy above, which could be pasted
  // twice.
  expect(library.canPaste.value).toBe(false)
  expect(await library.remove([named('Journey'), named('New folder')])).toBeNull()
  expect(names()).toEqual(['Copied', 'new folder 2', 'Trip-copy-2', 'Trip'])
})

test('projects of this device alone show before the cloud has answered', async () => {
  const { cloud, page, library, names } = await start()
  editNew(page, cloud.orgId, 'Saved')
  await page.session.flushSave(cloud.orgId)
  editNew(page, cloud.orgId, 'Begun')
  await page.session.vaultNow()
  page.session.close()
  // Only the question about missing projects is held back. "Begun", which was vaulted but not
  // sent, has to show beside "Saved" while that answer is outstanding.
  cloud.network.holds = /video-projects\/missing$/
  const refreshing = library.refresh()
  await vi.waitFor(() => expect(names()).toEqual(['Begun', 'Saved']))
  cloud.network.holds = null // the question may still be on its way there
  cloud.network.letGo()
  await refreshing
})

test('a project that reaches the cloud while its folder is being listed shows once', async () => {
  const { cloud, page, library, names } = await start()
  editNew(page, cloud.orgId, 'Begun')
  await page.session.vaultNow()
  cloud.network.holds = /^POST .*video-projects$/
  // Asks with recursive=true, which the pattern in the stub below does not match, so this check
  // cannot set off the stub's own wait.
  const files = () => cloud.ask<{ files: unknown[] }>('GET', '/files?scope=org&recursive=true')
  const ask = globalThis.fetch
  let saving: Promise<void> | undefined
  // Starts the first save at the moment the folder is asked for, and lets the listing go on only
  // when the cloud has the file. The listing then contains a project that the page still holds as
  // a draft, which is when it could show twice.
  vi.stubGlobal('fetch', async (...[input, init]: Parameters<typeof fetch>) => {
    if (/parentFolderId|recursive=false/.test(String(input))) {
      // More than one request of a refresh may match, and the assignment makes them share a single
      // save.
      saving ??= page.session.flushSave(cloud.orgId)
      await vi.waitFor(async () => expect((await files()).files).toHaveLength(1))
    }
    return ask(input, init)
  })
  await library.refresh()
  expect(names()).toEqual(['Begun'])
  // Up to here the save had no answer. Once it has one, the draft gives way to its file, and the
  // count must still be one.
  cloud.network.letGo()
  await saving
  await library.refresh()
  expect(names()).toEqual(['Begun'])
})

test('a refused delete says so and leaves the entry', async () => {
  const { cloud, library, named, names } = await start()
  await addProject(cloud, 'Trip', library.rootFolderId.value)
  await library.refresh()
  cloud.network.refusesWith = 403
  // The cloud's own words reach the person; the fallback text of remove is for a refusal without
  // any.
  expect(await library.remove([named('Trip')])).toBe('Not now')
  cloud.network.refusesWith = null
  // The listing that ends remove ran while the cloud was still refusing, so the entry is checked
  // after a fresh one.
  await library.refresh()
  expect(names()).toEqual(['Trip'])
})

test('without a connection remembered folders show, and others say why they do not', async () => {
  const { cloud, device, library } = await start()
  await library.createFolder('Seen')
  await library.createFolder('Unseen')
  // The cache is written 400 ms after the last change to it. Stopping the cloud before "Unseen" is
  // stored would leave the next page with less to remember.
  await vi.waitFor(() => expect(device.storage.get('tovu-mallo-library-cache')).toContain('Unseen'))
  await cloud.stop()
  const next = (await openPage(device, cloud.connection)).useProjectLibrary()
  await next.refresh()
  expect(next.entries.value).toHaveLength(2)
  expect([next.offline.value, next.stale.value, next.error.value]).toEqual([true, false, ''])
  // The folder itself is known from the listing of its parent, but it was never opened, so there
  // is no listing of its contents to show.
  await next.openFolder(next.entries.value[1] ?? { id: '', name: '' })
  expect(next.error.value).toBe('You’re offline, and this folder isn’t saved yet.')
  await cloud.restart()
})

test('remembered folders and copied projects are their person’s own, also in a shared workspace', async () => {
  const { cloud, device, library: before } = await start()
  await addProject(cloud, 'Trip', before.rootFolderId.value)
  await before.refresh()
  const cache = 'tovu-mallo-library-cache'
  await vi.waitFor(() => expect(device.storage.get(cache)).toContain('Trip'))
  // Only the version mark is changed. A cache marked 1 is converted when it is first read, and its
  // listings then go to whoever is signed in.
  device.storage.set(cache, device.storage.get(cache)?.replace('"v":2', '"v":1') ?? '') // as it once was

  const library = (await openPage(device, cloud.connection)).useProjectLibrary()
  const { storeSession } = await import('../sessionTokens')
  // The pattern matches any request, so the names seen from here on can come only from what the
  // device remembers.
  cloud.network.refuses = /./
  async function namesSeenBy(email: string) {
    // The person changes without a new page, so what the page holds in memory, such as the
    // clipboard, is put to the test as well as the storage.
    storeSession({ accessToken: 'a', refreshToken: 'r', user: { id: email, email } as never })
    await library.refresh()
    return library.entries.value.map(({ name }) => name)
  }
  expect(await namesSeenBy('ada@example.org')).toEqual(['Trip'])
  library.copy([...library.entries.value])
  // Bob is in the same workspace, yet he neither sees the listing remembered for Ada nor can paste
  // what she copied.
  expect([await namesSeenBy('bob@example.org'), library.canPaste.value]).toEqual([[], false])
  expect(await namesSeenBy('ada@example.org')).toEqual(['Trip'])
})

test('a project that was worked on leads its folder before the cloud says so', async () => {
  const { cloud, page, library, named, names } = await start()
  for (const name of ['First', 'Second', 'Third']) await addProject(cloud, name, library.rootFolderId.value)
  await library.createFolder('Trips')
  expect(names()).toEqual(['Trips', 'Third', 'Second', 'First'])
  const { session } = page
  expect(await session.openProject(cloud.orgId, named('First').id, 'First')).toBeNull()
  session.queueSave(cloud.orgId, () => snapshot('Edited'))
  session.close()
  const listings: string[][] = []
  // With the sync flush each change of the entries is recorded as it happens. The default would
  // join changes made in one go and could hide a wrong order at the start.
  watch(library.entries, () => listings.push(names()), { flush: 'sync' })
  await library.refresh()
  // Only the first listing counts, as later ones may have the cloud's order. First moves ahead of
  // Third and Second but stays below the folder.
  expect(listings[0]).toEqual(['Trips', 'First', 'Third', 'Second'])
})

/**
 * The edit is only queued here. The caller then sends it with flushSave, or keeps it on the device
 * with vaultNow.
 */
function editNew({ session }: Page, orgId: string, title: string): void {
  session.openBlank({ projectName: title, width: 1920, height: 1080, fps: 30 })
  session.queueSave(orgId, () => snapshot(title))
}

test('edits that a deleted project never got lead home, and it can go on as a new one', async () => {
  const { cloud, device, page } = await start()
  const { session } = page
  editNew(page, cloud.orgId, 'Trip')
  await session.flushSave(cloud.orgId)
  const deleted = session.projectFileId.value ?? ''
  // Deletes the project past the library, so the session goes on as if it were still there and the
  // next edit has nowhere to go but the vault.
  await cloud.ask('DELETE', `/video-editor/video-projects/${deleted}`)
  session.queueSave(cloud.orgId, () => snapshot('Last words'))
  await session.vaultNow()
  page.kill()

  const next = await openPage(device, cloud.connection)
  const library = next.useProjectLibrary()
  const listed = async () => {
    await library.refresh()
    return library.entries.value.map(({ name, isDraft = false }) => ({ name, isDraft }))
  }
  // The project counts as a draft now, since its last edits exist on this device alone.
  expect(await listed()).toEqual([{ name: 'Trip', isDraft: true }])
  expect(await next.session.openProject(cloud.orgId, deleted, 'Trip')).toBeNull()
  expect(titleOf(next.session.restoredComposition.value)).toBe('Last words')
  // Opening succeeds from the kept copy, but saving to the old project is over. Only keepAsNew
  // lets the next flush make a project again, which is then listed as no draft.
  expect(next.session.saveRight.value.is).toBe('gone')
  await next.session.keepAsNew()
  await next.session.flushSave(cloud.orgId)
  expect(await listed()).toEqual([{ name: 'Trip', isDraft: false }])
})

test.each([
  { how: 'by itself', folder: null },
  { how: 'with its folder', folder: 'Journeys' },
])('a project deleted here $how does not stay for the edits that the cloud never got', async ({ folder }) => {
  const { cloud, device, page, library: before, named } = await start()
  if (folder) await before.createFolder(folder)
  // Null stays null and means no folder. In the other case the project lies inside Journeys, so
  // removing what the root lists deletes it only by way of its folder.
  const place = { folderId: folder && named(folder).id }
  page.session.openBlank({ projectName: 'Trip', width: 1920, height: 1080, fps: 30, ...place })
  page.session.queueSave(cloud.orgId, () => snapshot('Trip'))
  await page.session.flushSave(cloud.orgId)
  page.session.queueSave(cloud.orgId, () => snapshot('Last words'))
  await page.session.vaultNow()
  page.kill()

  const next = await openPage(device, cloud.connection)
  const library = next.useProjectLibrary()
  await library.refresh()
  expect(await library.remove([...library.entries.value])).toBeNull()
  expect(library.entries.value).toEqual([])
  expect(device.vault.size).toBe(1) // for the day it comes back from the bin
})

test('what only this device has stays in sight when another project is deleted over a bad line', async () => {
  const { cloud, page, library, named, names } = await start()
  const { session } = page
  editNew(page, cloud.orgId, 'Trip')
  await session.flushSave(cloud.orgId)
  await cloud.ask('DELETE', `/video-editor/video-projects/${session.projectFileId.value}`)
  session.queueSave(cloud.orgId, () => snapshot('Last words'))
  await session.vaultNow()
  await addProject(cloud, 'Other', library.rootFolderId.value)
  await library.refresh()
  expect(names()).toEqual(['Trip', 'Other'])

  const ask = globalThis.fetch
  let isFirst = true
  // Cuts the first request that ends in "/missing" and lets the others through, so the deletion
  // itself succeeds while the question about Trip fails once.
  vi.stubGlobal('fetch', (...[input, init]: Parameters<typeof fetch>) => {
    if (!isFirst || !String(input).endsWith('/missing')) return ask(input, init)
    isFirst = false
    return Promise.reject(new TypeError('The connection was cut'))
  })
  expect(await library.remove([named('Other')])).toBeNull()
  // Proves that the cut took place; without it the test could pass and never have met the bad
  // line.
  expect(isFirst).toBe(false)
  expect(names()).toEqual(['Trip'])
})

test('a project that was saved to the end stays deleted', async () => {
  const { cloud, page, library, named, names } = await start()
  editNew(page, cloud.orgId, 'Trip')
  await page.session.flushSave(cloud.orgId)
  const deleted = page.session.projectFileId.value ?? ''
  page.session.queueSave(cloud.orgId, () => snapshot('Last words'))
  page.session.close()
  await library.refresh()
  // The last edit was queued but not flushed by the test. Since remove waits for saving to finish
  // before it deletes, no unsent edit is left that would keep Trip in the list.
  expect(await library.remove([named('Trip')])).toBeNull()
  await page.session.flushSave(cloud.orgId)
  await library.refresh()
  expect(names()).toEqual([])
  editNew(page, cloud.orgId, 'Next')
  // Opening what was deleted fails with a message and must leave the project that is open now
  // untouched.
  expect(await page.session.openProject(cloud.orgId, deleted)).toContain('no longer exists')
  expect(page.session.projectName.value).toBe('Next')
})

test.each(['before its save is sent', 'while its save is on the way'])(
  'a project of this device alone that is deleted %s never comes back',
  async when => {
    const { cloud, device, page, library, named, names } = await start()
    const { session } = page
    editNew(page, cloud.orgId, 'Trip')
    await session.vaultNow()
    // In the second case the save is held, so that the deletion falls between its sending and its
    // answer.
    if (when.startsWith('while')) cloud.network.holds = /^POST .*video-projects$/
    const saving = when.startsWith('while') && session.flushSave(cloud.orgId)
    session.close()
    // Deleting before the request has gone out would only repeat the first case.
    if (saving) await vi.waitFor(() => expect(cloud.network.sent.at(-1)).toMatch(cloud.network.holds ?? ''))
    await library.refresh()
    const draft = named('Trip')
    expect(draft.isDraft).toBe(true)
    expect(await library.remove([draft])).toBeNull()
    // The held save goes on after the deletion. Neither its late answer nor another flush may list
    // the project again or leave a copy in the vault.
    cloud.network.letGo()
    cloud.network.holds = null
    await saving
    await session.flushSave(cloud.orgId)
    await library.refresh()
    expect([names(), [...device.vault.keys()]]).toEqual([[], []])
  },
)

test('what a lost first save made is deleted with its project, if need be at the next start', async () => {
  const { cloud, device, page, library, named, names } = await start()
  // The cloud carries out the first saves, but the page never hears of it, so both projects are in
  // the cloud and are drafts here as well.
  cloud.network.losesAnswersTo = /^POST .*video-projects$/
  for (const name of ['First', 'Second']) {
    editNew(page, cloud.orgId, name)
    await page.session.flushSave(cloud.orgId)
  }
  page.session.close()
  await library.refresh()
  expect(names()).toEqual(['First', 'Second']) // each once
  expect(await library.remove([named('First')])).toBeNull()
  expect(names()).toEqual(['Second'])
  // Now the answers to the deletion are lost too, so the page cannot know whether what Second's
  // save made is gone. The next start has to settle it.
  cloud.network.losesAnswersTo = /./
  await library.remove([named('Second')])
  page.kill()

  cloud.network.losesAnswersTo = null
  const next = await openPage(device, cloud.connection)
  const { deleteLandedDrafts } = await import('./firstSaves')
  expect(await deleteLandedDrafts(cloud.orgId)).toBe(true)
  await next.useProjectLibrary().refresh()
  expect(next.useProjectLibrary().entries.value).toEqual([])
})

// With null the project has never been sent when it is deleted. With the pattern its first save
// may have landed, but that answer and those to the deletion are lost.
test.each([null, /./])('a project deleted here while it is open can go on as a new one', async lost => {
  const { cloud, page, library, named, names } = await start()
  const { session } = page
  editNew(page, cloud.orgId, 'Trip')
  await session.vaultNow()
  cloud.network.losesAnswersTo = lost
  if (lost) await session.flushSave(cloud.orgId)
  // The project is minimized, not closed, so the session still holds it while the library deletes
  // it.
  session.minimized.value = true
  await library.refresh()
  await library.remove([named('Trip')])
  cloud.network.losesAnswersTo = null
  // A flush after the deletion must find the project gone, and not make it a second time.
  await session.flushSave(cloud.orgId)
  expect(session.saveRight.value.is).toBe('gone')
  await session.keepAsNew()
  expect(titleOf((await session.readVaultCopy())?.payload.composition)).toBe('Trip')
  await session.flushSave(cloud.orgId)
  const { deleteLandedDrafts } = await import('./firstSaves')
  // The project that goes on has been saved under a new start, so the clean-up of lost first saves
  // must find nothing to delete, or it would take the new one away.
  expect(await deleteLandedDrafts(cloud.orgId)).toBe(false)
  await library.refresh()
  expect([names(), session.saveRight.value.is]).toEqual([['Trip'], 'saving'])
})

test('a root deleted elsewhere is looked for anew', async () => {
  const { cloud, library } = await start()
  const before = library.rootFolderId.value
  await cloud.ask('DELETE', `/folders/${before}`)
  // The root that the library remembers no longer exists. A refresh has to replace it without
  // showing an error.
  await library.refresh()
  expect(library.error.value).toBe('')
  expect(library.rootFolderId.value).not.toBe(before)
})

test('free names skip those taken, in any letter case', () => {
  // The blank wish stands for "New folder", and the names without a number and with 2 are both
  // taken in some case, so 3 is the first free.
  expect(freeFolderName(' ', ['new folder', 'New folder 2'])).toBe('New folder 3')
  // The ending is cut off before counting, so this gives Trip-copy-3 and not Trip-copy-2-copy-1.
  expect(freeCopyName('Trip-copy-2', ['trip-copy-1', 'Trip-copy-2'])).toBe('Trip-copy-3')
})

test('a message about something else outlives a refresh, and goes with the next step', async () => {
  const { library, named } = await start()
  await library.createFolder('Folder')
  library.error.value = 'That file could not be opened as a video project'
  await library.refresh()
  expect(library.error.value).toBe('That file could not be opened as a video project')
  await library.openFolder(named('Folder'))
  expect(library.error.value).toBe('')
})

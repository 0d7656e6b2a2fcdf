// @vitest-environment node
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { freeCopyName, freeFolderName } from './library/itemNames'
import type { LibraryEntry } from './library/libraryEntry'
import { newDevice, openPage, snapshot } from './testing/device'
import { startRealCloud, type RealCloud } from './testing/realCloud'

async function start() {
  const cloud = await startRealCloud()
  const device = newDevice()
  const page = await openPage(device, cloud.connection)
  const library = page.useProjectLibrary()
  await library.refresh()
  const named = (name: string): LibraryEntry => {
    const entry = library.entries.value.find(listed => listed.name === name)
    if (!entry) throw new Error(`${name} is not listed`)
    return entry
  }
  const names = () => library.entries.value.map(entry => entry.name)
  return { cloud, device, page, library, named, names }
}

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
  expect(names()).toEqual(['New folder', 'new folder 2', 'Trip'])

  library.copy([named('Trip')])
  expect(await library.paste()).toBeNull()
  expect(await library.paste()).toBeNull()
  expect(names()).toEqual(expect.arrayContaining(['Trip', 'Trip-copy-1', 'Trip-copy-2']))
  expect(await library.rename(named('Trip-copy-1'), 'Journey')).toBeNull()
  expect(await library.moveInto([named('Journey')], named('New folder').id)).toBeNull()

  // a folder's copy holds whole projects, not the folders they are kept in
  library.copy([named('New folder')])
  expect(await library.paste('Copied')).toBeNull()
  await library.openFolder(named('Copied'))
  expect(library.entries.value).toMatchObject([{ kind: 'project', name: 'Journey' }])
  library.cut([named('Journey')])
  await library.goBack()
  expect(await library.paste()).toBeNull()
  expect(library.canPaste.value).toBe(false)
  expect(await library.remove([named('Journey'), named('New folder')])).toBeNull()
  expect(names()).toEqual(['Copied', 'new folder 2', 'Trip-copy-2', 'Trip'])
})

test('a refused delete says so and leaves the entry', async () => {
  const { cloud, library, named, names } = await start()
  await addProject(cloud, 'Trip', library.rootFolderId.value)
  await library.refresh()
  cloud.network.refusesWith = 403
  expect(await library.remove([named('Trip')])).toBe('Not now')
  cloud.network.refusesWith = null
  await library.refresh()
  expect(names()).toEqual(['Trip'])
})

test('without a connection remembered folders show, and others say why they do not', async () => {
  const { cloud, device, library } = await start()
  await library.createFolder('Seen')
  await library.createFolder('Unseen')
  await vi.waitFor(() => expect(device.storage.get('tovu-mallo-library-cache')).toContain('Unseen'))
  await cloud.stop()
  const next = (await openPage(device, cloud.connection)).useProjectLibrary()
  await next.refresh()
  expect(next.entries.value).toHaveLength(2)
  expect([next.offline.value, next.stale.value, next.error.value]).toEqual([true, false, ''])
  await next.openFolder(next.entries.value[1] ?? { id: '', name: '' })
  expect(next.error.value).toBe('You’re offline, and this folder isn’t saved yet.')
  await cloud.restart()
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
  watch(library.entries, () => listings.push(names()), { flush: 'sync' })
  await library.refresh()
  expect(listings[0]).toEqual(['Trips', 'First', 'Third', 'Second'])
})

test('a root deleted elsewhere is looked for anew', async () => {
  const { cloud, library } = await start()
  const before = library.rootFolderId.value
  await cloud.ask('DELETE', `/folders/${before}`)
  await library.refresh()
  expect(library.error.value).toBe('')
  expect(library.rootFolderId.value).not.toBe(before)
})

test('free names skip those taken, in any letter case', () => {
  expect(freeFolderName(' ', ['new folder', 'New folder 2'])).toBe('New folder 3')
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

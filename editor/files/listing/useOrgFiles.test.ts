// @vitest-environment node
import { ref } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { installEditorShell } from '../../services/editorShell'
import type { OrgFolder } from '../../services/filesApi'
import { useEditorSession } from '../../services/project/useEditorSession'
import { startApiServer, type SeenRequest, type TestAnswer } from '../../services/testing/apiServer'
import { folderPaths } from './orgFileRows'
import { invalidateOrgFiles, orgFilesCache } from './orgFilesCache'
import { useOrgFiles } from './useOrgFiles'

// The cache belongs to the module, so one test's listings would otherwise be there in the next.
beforeEach(() => void orgFilesCache.invalidate(''))

async function listingOf(answer: (request: SeenRequest) => TestAnswer | Promise<TestAnswer> | undefined) {
  // A request that the test leaves unanswered gets an empty listing. The body has both keys, so it
  // serves for files and folders alike.
  const { apiBase, requests } = await startApiServer(
    request => answer(request) ?? { body: { files: [], folders: [] } },
  )
  // The server's address is known only once it runs, so the shell is installed after that.
  installEditorShell({ platform: 'desktop', capabilities: {}, connection: { apiBase, auth: 'token' } })
  const orgId = ref<string | null>('o')
  return { orgId, requests, apiBase, listing: useOrgFiles({ orgId, scope: 'org' }) }
}

const folder = (id: string, name: string, parentFolderId: string | null = null): OrgFolder => ({
  id,
  name,
  parentFolderId,
})

test('paths survive missing parents and circles, and doubles are noticed', () => {
  // Children stand before their parents on purpose: the path of 3 is built by climbing through 2
  // to 1. The climb from 6 stops at 7, whose parent is already on the way, which gives Hen and
  // Hen/Egg. Folders 1 and 5 share the path Shoot.
  const { pathById, ambiguous } = folderPaths([
    folder('3', 'Raw', '2'),
    folder('2', 'Day', '1'),
    folder('1', 'Shoot'),
    folder('4', 'Lost', 'gone'),
    folder('5', 'Shoot'),
    folder('6', 'Egg', '7'),
    folder('7', 'Hen', '6'),
  ])
  expect([pathById.get('3'), pathById.get('4')]).toEqual(['Shoot/Day/Raw', 'Lost'])
  expect([...ambiguous]).toEqual(['Shoot'])
})

test('an answer that comes too late, or for another workspace, is dropped', async () => {
  let answerFirst: () => void = () => undefined
  const { listing, orgId } = await listingOf(({ path }) => {
    if (!path.includes('/files')) return undefined
    // The third piece of the path is the workspace, so the file's name tells whose answer is
    // shown.
    const body = { files: [{ id: path, displayName: path.split('/')[2], fileSize: '5' }] }
    if (!path.startsWith('/organizations/o/')) return { body }
    // The first workspace's files are held back until the test calls answerFirst.
    return new Promise(resolve => (answerFirst = () => resolve({ body })))
  })
  const first = listing.load()
  await vi.waitFor(() => expect(listing.loading.value).toBe(true))
  orgId.value = 'p'
  await listing.load()
  // The older answer comes after the newer one has been shown, and must not replace it.
  answerFirst()
  await first
  expect(listing.files.value).toMatchObject([{ fileName: 'p', fileSize: 5, folder: null }])
})

test('a refused change is told, and the folder listed again', async () => {
  const { listing, requests } = await listingOf(({ method }) =>
    method === 'PATCH' ? { status: 409, body: { error: 'Taken.' } } : undefined,
  )
  await listing.load()
  const [row] = [{ id: 'f', fileName: 'a', fileUrl: '', fileSize: 0, fileType: null, folder: null }]
  await listing.handleRename(row as NonNullable<typeof row>, 'b')
  expect(listing.actionError.value).toBe('Taken.')
  // The first two GETs are the load, the two after the PATCH the listing that follows the refusal.
  expect(requests.map(({ method }) => method)).toEqual(['GET', 'GET', 'PATCH', 'GET', 'GET'])
})

test('a folder that couldn’t be loaded says so until it is', async () => {
  let isDown = true
  const { listing } = await listingOf(() => (isDown ? { status: 500 } : undefined))
  await listing.load()
  expect(listing.actionError.value).toContain('Couldn’t load this folder')
  isDown = false
  // The test doesn't call load again; the renewed session alone has to bring the new listing. The
  // server must be up by then, so isDown changes first.
  useEditorSession().noteSessionRenewed() // the session may have been what was missing
  await vi.waitFor(() => expect(listing.actionError.value).toBeNull())
})

test('nothing is changed through a path that two folders have', async () => {
  const folders = [folder('1', 'Same'), folder('2', 'Same')]
  const { listing, requests } = await listingOf(({ path }) =>
    path.includes('/folders') ? { body: { folders } } : undefined,
  )
  await listing.load()
  await listing.handleDeleteFolder(['Same'])
  await listing.handleMove(['f'], 'Same')
  expect(listing.actionError.value).toContain('More than one folder')
  // Neither the deletion nor the move was sent: the shared path is refused as the folder to change
  // and as the target.
  expect(requests.every(({ method }) => method === 'GET')).toBe(true)
})

test('listings are kept for ten minutes, the hundred used last', () => {
  vi.useFakeTimers({ now: 0 })
  const listing = { files: [], folders: [] }
  // This stores 101 listings, one more than are kept. Listing 0 is read in each round and so stays
  // among the last used, which makes 1 the oldest when 100 comes in.
  for (let at = 0; at <= 100; at++) {
    orgFilesCache.set(`s:o:${at}`, listing)
    orgFilesCache.get('s:o:0')
  }
  expect([orgFilesCache.get('s:o:1'), orgFilesCache.get('s:o:0')]).toEqual([undefined, listing])
  // All were stored at 0. An age of exactly 600,000 ms still counts as fresh, and one more
  // millisecond doesn't.
  vi.setSystemTime(600_000)
  expect(orgFilesCache.get('s:o:5')).toEqual(listing)
  vi.setSystemTime(600_001)
  expect(orgFilesCache.get('s:o:5')).toBeUndefined()
  vi.useRealTimers()
  // Of the 100 that were kept, reading 5 too late removed one. The other 99 are as old, but leave
  // only when they are read or invalidated.
  expect(invalidateOrgFiles('o')).toBe(99)
})

// @vitest-environment node
import { expect, test, vi } from 'vitest'
import type { OrgFile } from '../filesApi'
import { newDevice, openPage, snapshot, type Page } from './testing/device'
import { startRealCloud, type RealCloud } from './testing/realCloud'

const place = { scope: 'org' } as const
const megabyte = 1024 ** 2

/**
 * The order matters: the cloud puts its disturbed network in place of fetch, and serving the stash
 * then wraps that, passing on whatever is not a media address.
 */
async function start() {
  const cloud = await startRealCloud()
  const device = newDevice()
  cloud.serveStashOf(device)
  return { cloud, device, page: await openPage(device, cloud.connection) }
}

function fileOf(size: number, name = 'clip.mp4'): File {
  // The bytes repeat every 251, which divides no power of two, so parts of such a size put
  // together in the wrong order would not match the original.
  const bytes = new Uint8Array(size).map((_, index) => index % 251)
  return new File([bytes], name, { type: 'video/mp4', lastModified: 1 })
}

/**
 * Asks past the disturbed network, so it works while requests are refused or cut, and leaves no
 * trace in the list of sent requests.
 */
async function filesIn(cloud: RealCloud): Promise<OrgFile[]> {
  return (await cloud.ask<{ files: OrgFile[] }>('GET', '/files?recursive=true')).files
}

async function stashed(page: Page, orgId: string, size = 1000): Promise<string> {
  const stash = await page.stashMediaBytes(fileOf(size), 'take.webm', 'video/webm', orgId)
  if (!stash.ok) throw new Error('The stash refused the bytes')
  return stash.grantId
}

/** As the editor uploads recordings. */
const sendWith = (page: Page, orgId: string) => async (file: File) => {
  // A failed upload is passed on without a classified reason.
  const result = await page.uploadOrgFile(orgId, file, place)
  return result.success ? { orgFileId: result.fileId } : { failure: undefined }
}

// The sizes take different routes: 1000 bytes go up in one POST, 13 MB in parts that a final
// request joins. In both cases the cut comes after the cloud has done its work.
test.each([
  { size: 1000, lost: /^POST .*\/files$/ },
  { size: 13 * megabyte, lost: /^POST .*\/complete$/ },
])(
  'an upload of $size bytes whose answer got lost is not sent again, even by a new page',
  async ({ size, lost }) => {
    const { cloud, device, page } = await start()
    const file = fileOf(size)
    cloud.network.losesAnswersTo = lost
    expect(await page.uploadOrgFile(cloud.orgId, file, place)).toMatchObject({
      success: false,
      retryable: true,
    })
    cloud.network.losesAnswersTo = null
    // The next page starts with empty memory, so only what the device or the cloud kept can
    // prevent a second copy.
    page.kill()
    const next = await openPage(device, cloud.connection)
    const result = await next.uploadOrgFile(cloud.orgId, file, place)
    const files = await filesIn(cloud)
    // Array lengths must match here, so a duplicate in the cloud would fail the test.
    expect(files).toMatchObject([{ displayName: 'clip.mp4', fileSize: size }])
    expect(result).toEqual({ success: true, fileId: files[0]?.id })
  },
)

test('a large upload broken off goes on with the parts that are missing', async () => {
  const { cloud, page } = await start()
  const file = fileOf(40 * megabyte)
  // Matches the PUT whose path ends in part number 2. The part arrives, but its sender sees a
  // network error.
  cloud.network.losesAnswersTo = /^PUT .*\/2\?/
  const percents: number[] = []
  const first = await page.uploadOrgFile(cloud.orgId, file, place, percent => percents.push(percent))
  expect(first).toMatchObject({ success: false, retryable: true, error: 'Network error during part upload' })
  cloud.network.losesAnswersTo = null
  // Emptied so that the count below covers the second attempt alone.
  cloud.network.sent = []
  const second = await page.uploadOrgFile(cloud.orgId, file, place, percent => percents.push(percent))
  expect(second.success).toBe(true)
  // At most the part whose answer was lost may travel again; the others must not.
  expect(cloud.network.sent.filter(sent => sent.startsWith('PUT')).length).toBeLessThanOrEqual(1)
  expect(percents.at(-1)).toBe(100)
  const [stored] = await filesIn(cloud)
  const answer = await fetch(cloud.connection.apiBase + stored?.streamPath, {
    headers: cloud.connection.getAuthHeaders(),
  })
  // Compares every byte, as the right size alone would not reveal parts in the wrong order.
  const isWhole = Buffer.from(await answer.arrayBuffer()).equals(Buffer.from(await file.arrayBuffer()))
  expect(isWhole).toBe(true)
})

test.each(['refused', 'another’s'])(
  'a large upload whose session is %s by its end waits for its person, with all its parts',
  async end => {
    const { cloud, page } = await start()
    const { clearSession, storeSession } = await import('../sessionTokens')
    const tokens = { accessToken: 'access', refreshToken: 'refresh' }
    const file = fileOf(13 * megabyte)
    // At 100 percent the parts are up but not yet joined, so the session ends in the gap before
    // the final request.
    const first = await page.uploadOrgFile(cloud.orgId, file, place, percent => {
      if (percent < 100) return
      if (end === 'refused') cloud.network.refusesWith = 401
      else storeSession({ ...tokens, user: { email: 'leo@example.org' } })
    })
    expect(first).toMatchObject({ success: false, retryable: true, error: 'You were signed out.' })
    // Without that final request the parts do not count as a file.
    expect(await filesIn(cloud)).toEqual([])

    cloud.network.refusesWith = null
    // In the second case the other person's session is still stored and has to go before the
    // upload can continue.
    clearSession()
    cloud.network.sent = []
    expect(await page.uploadOrgFile(cloud.orgId, file, place)).toMatchObject({ success: true })
    // No part is sent again; only the joining was left to do.
    expect(cloud.network.sent.filter(sent => sent.startsWith('PUT'))).toEqual([])
  },
)

test('however many ask for it, a stashed file is uploaded once', async () => {
  const { cloud, page } = await start()
  const grantId = await stashed(page, cloud.orgId)
  const send = sendWith(page, cloud.orgId)
  // Two callers overlap and a third comes after the upload is done. All three must get the same
  // file id.
  const outcomes = await Promise.all([page.uploadStashed(grantId, send), page.uploadStashed(grantId, send)])
  outcomes.push(await page.uploadStashed(grantId, send))
  const files = await filesIn(cloud)
  expect(files).toHaveLength(1)
  expect(outcomes).toEqual(Array(3).fill({ orgFileId: files[0]?.id }))
  expect(page.pendingJournalEntries()).toEqual([])
})

test('a page killed during an upload leaves the file to the next one, which sends it once', async () => {
  const { cloud, device, page } = await start()
  const grantId = await stashed(page, cloud.orgId)
  cloud.network.losesAnswersTo = /^POST .*\/files$/
  // Not awaited, because the page has to die while this is under way. The catch keeps its failure
  // from surfacing as an unhandled rejection.
  void page.uploadStashed(grantId, sendWith(page, cloud.orgId)).catch(() => undefined)
  // Once the file is listed, the cloud has finished its part and only the answer is missing. That
  // is the moment at which the page is killed.
  await vi.waitFor(async () => expect(await filesIn(cloud)).toHaveLength(1))
  page.kill()
  cloud.network.losesAnswersTo = null
  const next = await openPage(device, cloud.connection)
  // The dead page never learned of its success, so the entry is still pending although the cloud
  // has the file.
  expect(next.pendingJournalEntries(cloud.orgId)).toHaveLength(1)
  const outcome = await next.uploadStashed(grantId, sendWith(next, cloud.orgId))
  const files = await filesIn(cloud)
  expect(files).toHaveLength(1)
  expect(outcome).toEqual({ orgFileId: files[0]?.id })
})

test('an uploaded clip plays from the device until the application starts anew, then from the cloud', async () => {
  const { cloud, device, page } = await start()
  page.session.openBlank({ projectName: 'Trip', width: 1920, height: 1080, fps: 30 })
  const grantId = await stashed(page, cloud.orgId)
  const mediaId = `local:${grantId}`
  // Saved before the upload, so the stored composition names the local id. After the restart the
  // clip is looked up under that same id.
  page.session.queueSave(cloud.orgId, () => snapshot('one', [mediaId]))
  await page.session.flushSave(cloud.orgId)
  await page.uploadStashed(grantId, sendWith(page, cloud.orgId))
  expect(page.session.realIdFor(mediaId)).toBe(
    (await filesIn(cloud)).find(file => file.displayName === 'take.webm')?.id,
  )
  expect(device.stash.size).toBe(1) // undo can still bring the old id back
  const fileId = page.session.projectFileId.value ?? ''
  page.kill()

  const next = await openPage(device, cloud.connection)
  // The new page releases the uploaded file by itself. Waiting for that rules out the device as
  // the source of the bytes below, since an emptied stash answers 410 without a body.
  await vi.waitFor(() => expect(device.stash.size).toBe(0))
  await next.session.openProject(cloud.orgId, fileId, 'Trip')
  const url = next.session.restoredMediaUrls.value[mediaId] ?? ''
  expect((await (await fetch(url)).arrayBuffer()).byteLength).toBe(1000)
})

test('a save waits for uploads and then runs by itself, with the real ids', async () => {
  const { cloud, page } = await start()
  const { session } = page
  session.openBlank({ projectName: 'Trip', width: 1920, height: 1080, fps: 30 })
  session.beginMediaUpload({ placeholderId: 'pending-1', name: 'clip.mp4' })
  // The snapshot is a function, so the id is looked up when it is called: "pending-1" while the
  // upload runs, the real id once it is complete.
  session.queueSave(cloud.orgId, () => snapshot('one', [session.realIdFor('pending-1') ?? 'pending-1']))
  await session.flushSave(cloud.orgId)
  // The flush ends without creating a project in the cloud, but the vault already has the work.
  expect(session.projectFileId.value).toBeNull()
  expect(await session.readVaultCopy()).not.toBeNull()
  const uploaded = await page.uploadOrgFile(cloud.orgId, fileOf(10), place)
  const orgFileId = uploaded.success ? uploaded.fileId : ''
  // Nothing flushes after this. Completing the last upload is what sets the waiting save going.
  session.completeMediaUpload('pending-1', orgFileId)
  await vi.waitFor(() => expect(session.saveState.value).toBe('saved'))
  const opened = await cloud.ask('POST', `/video-editor/open-project/${session.projectFileId.value}`, {})
  // The cloud must list the real id and find its file, which a leftover placeholder would not
  // allow.
  expect(opened).toMatchObject({ media: [{ orgFileId, missing: false }] })
})

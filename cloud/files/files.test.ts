/*
 * Drives the file and folder endpoints over HTTP against a test cloud, with the single exception
 * of the range parser, which is called directly. The tests that need a server start their own with
 * testCloud, so they share no files, folders or clock. Inside a test the steps do build on each
 * other: ids from earlier answers feed later requests, and folders are picked by their position in
 * the listing. Expected numbers such as used bytes follow from the short contents uploaded at the
 * start of the test.
 */
import { readdirSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'
import { rangeOf } from './send'

test('files go into folders by id or path, and are listed by folder or all together', async () => {
  const { send, upload } = await (await testCloud()).person('ann')
  const loose = await upload('loose.txt', 'a')
  // No folder exists yet, so the path makes both: Footage at the top and Interviews inside it.
  const deep = await upload('deep.txt', 'b', { folderPath: 'Footage/Interviews', displayName: 'Deep.txt' })
  const { folders } = (await send('GET', '~/folders')).body
  // The listing puts folders at the top first, which makes folders[0] the outer folder and
  // folders[1] the inner one in the steps below.
  expect(folders.map((folder: { name: string }) => folder.name)).toEqual(['Footage', 'Interviews'])
  expect(folders[1].parentFolderId).toBe(folders[0].id)
  expect(deep).toMatchObject({ folderId: folders[1].id, displayName: 'Deep.txt', fileSize: 1 })
  await upload('more.txt', 'c', { folderId: folders[1].id })

  const names = async (query: string) =>
    (await send('GET', `~/files?scope=org${query}`)).body.files.map(
      (file: { displayName: string }) => file.displayName,
    )
  // Without recursion only the file outside any folder shows up; the two in Interviews appear when
  // the listing goes deeper or names their folder.
  expect(await names('&recursive=false')).toEqual(['loose.txt'])
  expect(await names('&recursive=true')).toEqual(['Deep.txt', 'loose.txt', 'more.txt'])
  expect(await names(`&folderId=${folders[1].id}`)).toEqual(['Deep.txt', 'more.txt'])

  await send('POST', '~/files/bulk-move', { fileIds: [loose.id], folderId: folders[0].id })
  await send('PATCH', `~/files/${loose.id}`, { displayName: 'kept.txt', note: 'good take' })
  expect((await send('GET', `~/files/${loose.id}`)).body.file).toMatchObject({
    displayName: 'kept.txt',
    note: 'good take',
    folderId: folders[0].id,
  })
})

test('names in any script survive, and an upload that breaks off leaves nothing', async () => {
  const cloud = await testCloud()
  const { org, send, upload, accessToken } = await cloud.person('ann')
  // The quotes check the way back from %22 to a quotation mark in nameSent, and “100%.txt” checks
  // that a percent sign not followed by 22, 0D or 0A stays as it is.
  for (const name of ['Übung 日本.mp4', 'Say "hi" 100%.txt'])
    expect((await upload(name, 'x')).displayName).toBe(name)
  // Announces 1000 bytes but writes far fewer, so the server is still waiting for the rest when
  // the connection is cut.
  const broken = request(`${cloud.baseUrl}/organizations/${org}/files`, {
    method: 'POST',
    headers: {
      authorization: `Bearer ${accessToken}`,
      'content-type': 'multipart/form-data; boundary=cut',
      'content-length': 1000,
    },
  })
  const arriving = join(cloud.folder, 'files/arriving')
  // Destroying an unanswered request makes Node emit an error on it, which would end the test run
  // if nothing listened.
  broken.on('error', () => undefined)
  broken.write('--cut\r\nContent-Disposition: form-data; name="file"; filename="a.txt"\r\n\r\nhalf of it')
  // Wait until the half file is on the disk. Cutting the connection earlier could let the next
  // check pass without anything having been there to clean up.
  await expect.poll(() => readdirSync(arriving)).toHaveLength(1)
  broken.destroy()
  await expect.poll(() => readdirSync(arriving)).toHaveLength(0)
  // The two files are those uploaded in the loop above; the broken one never became a record.
  expect((await send('GET', '~/files')).body.files).toHaveLength(2)
})

test('folders keep names that tell them apart and can’t be moved into themselves', async () => {
  const { send } = await (await testCloud()).person('ann')
  const make = (name: string, parentFolderId: string | null = null) =>
    send('POST', '~/folders', { scope: 'org', scopeId: null, name, parentFolderId })
  const outer = (await make('A')).body.folder
  const inner = (await make('B', outer.id)).body.folder
  expect((await make('A')).status).toBe(409)
  expect((await make('A/B')).status).toBe(422)
  // B lies inside A, so moving A into B would close a circle.
  expect((await send('PATCH', `~/folders/${outer.id}`, { parentFolderId: inner.id })).status).toBe(422)
  // B has to be at the top before the next step: there the name A is taken, while inside A it
  // would have been free.
  expect((await send('PATCH', `~/folders/${inner.id}`, { parentFolderId: null })).status).toBe(200)
  expect((await send('PATCH', `~/folders/${inner.id}`, { name: 'A' })).status).toBe(409)
})

test('bytes stream whole or in ranges, also from a signed address without signing in', async () => {
  const cloud = await testCloud()
  const { send, upload, accessToken } = await cloud.person('ann')
  const file = await upload('clip.mp4', '0123456789')
  const { downloadUrl } = (await send('GET', `~/files/${file.id}`)).body
  expect((await cloud.send('GET', downloadUrl)).body).toBe('0123456789')
  // Changing one character at the end of the address is enough to lose access.
  expect((await cloud.send('GET', downloadUrl.replace(/.$/, '_'))).status).toBe(403)

  // Both ends of a range count, so 2-4 of ten bytes is three bytes, “234”, and the answer names
  // the total after the slash.
  const response = await fetch(cloud.baseUrl + file.streamPath, {
    headers: { authorization: `Bearer ${accessToken}`, range: 'bytes=2-4' },
  })
  expect([response.status, response.headers.get('content-range')]).toEqual([206, 'bytes 2-4/10'])
  expect(await response.text()).toBe('234')
  const head = await fetch(downloadUrl, { method: 'HEAD' })
  expect(head.headers.get('content-length')).toBe('10')
  const day = 24 * 3_600_000
  // Waiting adds up: the address still works after 7 days and is refused after 7 + 2 = 9, which
  // puts its end somewhere between the two.
  cloud.wait(7 * day)
  expect((await cloud.send('GET', downloadUrl)).status).toBe(200)
  cloud.wait(2 * day)
  expect((await cloud.send('GET', downloadUrl)).status).toBe(403)
})

// Ten bytes have the positions 0 to 9. “-3” asks for the last three, hence 7 to 9, and an end of
// 99 is cut back to 9. A start of 10 lies behind the last byte and is unsatisfiable, whereas
// several ranges, a backwards one or no header at all give null, a separate outcome.
test.each([
  ['bytes=0-0', { start: 0, end: 0 }],
  ['bytes=4-', { start: 4, end: 9 }],
  ['bytes=-3', { start: 7, end: 9 }],
  ['bytes=5-99', { start: 5, end: 9 }],
  ['bytes=10-', 'unsatisfiable'],
  ['bytes=0-1,4-5', null],
  ['bytes=5-2', null],
  [undefined, null],
])('range %s of ten bytes', (header, expected) => {
  expect(rangeOf(header, 10)).toEqual(expected)
})

test('the recycle bin holds a deleted folder’s files, brings them back in place, and empties for good', async () => {
  const cloud = await testCloud()
  const { send, upload } = await cloud.person('ann')
  const file = await upload('take.txt', '12345', { folderPath: 'Footage/Day 1' })
  const { folders } = (await send('GET', '~/folders')).body
  const usage = async () => (await send('GET', '~/storage/usage')).body.data
  expect((await send('DELETE', `~/folders/${folders[0].id}`)).status).toBe(204)
  expect((await send('GET', '~/folders')).body.folders).toEqual([])
  expect((await send('GET', file.streamPath)).status).toBe(404)
  expect((await send('GET', '~/files/recycle-bin')).body.files).toHaveLength(1)
  // Files in the bin still take up room, so the same 5 bytes appear in both numbers.
  expect(await usage()).toMatchObject({ usedBytes: 5, trashBytes: 5, quotaGb: 100 })

  await send('POST', '~/folders', { name: 'Footage' }) // the name was taken again meanwhile
  // The file returns by way of the folder names: Day 1 ends up under the Footage made a moment
  // ago, and no second Footage appears.
  const restored = (await send('POST', `~/files/${file.id}/restore`, {})).body.file
  const now = (await send('GET', '~/folders')).body.folders
  expect(now.map((folder: { name: string }) => folder.name)).toEqual(['Footage', 'Day 1'])
  expect(restored.folderId).toBe(now[1].id)

  // Deleting only fills the bin. Emptying it brings the usage to zero and leaves nothing to
  // restore.
  await send('DELETE', `~/files/${file.id}`)
  await send('POST', '~/files/recycle-bin/empty', {})
  expect(await usage()).toMatchObject({ usedBytes: 0, trashBytes: 0 })
  expect((await send('POST', `~/files/${file.id}/restore`, {})).status).toBe(404)
})

test('a full workspace refuses uploads of every kind with the code clients know, until the bin is emptied', async () => {
  // The quota is given in gigabytes, so this fraction comes to 1000 bytes. After the first 800
  // only 200 are left, too few for the 300 that follow.
  const { send, upload } = await (await testCloud({ quotaGb: 1000 / 1024 ** 3 })).person('ann')
  const first = await upload('first.bin', new Uint8Array(800))
  const form = new FormData()
  form.append('file', new File([new Uint8Array(300)], 'second.bin'))
  const refused = await send('POST', '~/files', form)
  expect(refused).toMatchObject({ status: 413, body: { code: 'STORAGE_QUOTA_EXCEEDED' } })
  const large = { displayName: 'large.bin', sizeBytes: 300 }
  expect((await send('POST', '~/files/large-upload/initiate', large)).status).toBe(413)
  // The 800 bytes move to the bin but still count, which is why the next attempt is refused like
  // the one before.
  await send('DELETE', `~/files/${first.id}`)
  expect((await send('POST', '~/files/large-upload/initiate', large)).status).toBe(413)
  await send('POST', '~/files/recycle-bin/empty', {})
  expect((await send('POST', '~/files/large-upload/initiate', large)).status).toBe(200)
  // the first upload's room is set aside
  expect((await send('POST', '~/files/large-upload/initiate', { ...large, sizeBytes: 800 })).status).toBe(413)
})

test('a rendered video is saved as a new file or over the edited one', async () => {
  const { send, upload } = await (await testCloud()).person('ann')
  const [edited, render, square] = [
    await upload('holiday.mp4', 'old'),
    await upload('render.mp4', 'new cut'),
    await upload('render-1x1.mp4', 'square'),
  ]
  const save = async (body: object) =>
    (await send('POST', '~/video-editor/export/files', { renderedOrgFileId: render.id, ...body })).body.data
  // Replacing keeps the id and name of the edited file, so links to it go on working, and only its
  // content changes.
  const replaced = await save({ mode: 'replace', targetOrgFileId: edited.id, folderId: null })
  expect(replaced).toMatchObject({ orgFileId: edited.id, fileName: 'holiday.mp4' })
  expect((await send('GET', edited.streamPath)).body).toBe('new cut')
  const added = await save({
    mode: 'new',
    fileName: 'Final',
    variants: [{ orgFileId: square.id, suffix: '1x1' }],
  })
  // The name was given without an ending and takes .mp4 from the render; a variant puts its suffix
  // between the name and the ending.
  expect(added.fileName).toBe('Final.mp4')
  expect(added.variantFiles[0].fileName).toBe('Final-1x1.mp4')
  // Removing the render for good must not take the bytes away from the file that was saved from
  // it.
  await send('DELETE', `~/files/${render.id}`)
  await send('POST', '~/files/recycle-bin/empty', {})
  expect((await send('GET', edited.streamPath)).body).toBe('new cut')
})

/*
 * Drives the project routes from outside, with a new cloud for each test and people who send
 * requests to it. What one call hands back, such as a file id, a content hash or a lease
 * generation, feeds the next call, so the order of requests inside a test is part of what it
 * proves. Results are read through answers: status, body, the folder list and the streamed bytes.
 * Small helpers fill in a valid request, and a test overrides just the fields it is about.
 */
import { expect, test } from 'vitest'
import { type Person, testCloud } from '../testing/testCloud'

/**
 * The odd values are there for the round trip: a fraction that rounding would change, a key that
 * looks like a number, and a null that a tidy-up might drop.
 */
const composition = {
  width: 1920,
  tracks: [],
  clips: [{ id: 'c1', startMs: 0.5, text: { 9: 'b', a: null } }],
}

/**
 * `create` and `open` unwrap `body.data`, so a refusal shows up there as undefined. `save` and
 * `lease` give the whole answer, because their tests look at the status and the refusal code.
 */
function projectsOf(person: Person) {
  const at = '~/video-editor/video-projects'
  return {
    // `extra` is spread last and therefore wins over the defaults.
    create: async (extra: object = {}) =>
      (await person.send('POST', at, { projectName: 'Trip', composition, mediaRefs: [], ...extra })).body
        .data,
    // The client is 'laptop' unless `extra` says otherwise, which matters once another client
    // holds the lease. No `baseHash` is sent by default.
    save: (id: string, extra: object = {}) =>
      person.send('PUT', `${at}/${id}`, { projectName: 'Trip', composition, clientId: 'laptop', ...extra }),
    open: async (id: string) =>
      (await person.send('POST', `~/video-editor/open-project/${id}`, {})).body.data,
    lease: (id: string, clientId: string, takeover = false) =>
      person.send('POST', `${at}/${id}/lease`, { clientId, deviceLabel: `the ${clientId}`, takeover }),
    at,
  }
}

/**
 * The size is 0 on purpose: the first test expects 2 for a file holding 'yy', so the answer has to
 * take the size from the stored file and not from this reference.
 */
const refTo = (file: { id: string }) => ({
  orgFileId: file.id,
  displayName: 'x',
  mimeType: 'video/mp4',
  sizeBytes: 0,
})

test('a project comes back exactly as it was saved, in a bundle of its own with its uploads', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, open, save } = projectsOf(ann)
  const [own, picked] = [await ann.upload('own.mp4', 'x'), await ann.upload('picked.mp4', 'yy')]
  // No upload has this id, so it must come back as the third entry, marked missing, instead of
  // being left out.
  const gone = refTo({ id: 'pending-1' })
  const mediaRefs = [refTo(own), refTo(picked), gone]
  // Both uploads are referenced but only `own` is adopted. That is why `own` later lies in the
  // bundle folder while `picked` keeps having no folder.
  const { fileId, contentHash } = await create({ mediaRefs, adoptFileIds: [own.id], folderId: null })
  const opened = await open(fileId)
  // Comparing the JSON text also checks the order of keys, which `toEqual` would ignore.
  expect(JSON.stringify(opened.composition)).toBe(JSON.stringify(composition))
  expect(opened).toMatchObject({ fileId, contentHash, projectName: 'Trip', foreign: false })
  expect(opened.media.map((item: { missing: boolean }) => item.missing)).toEqual([false, false, true])
  expect(opened.media[1]).toMatchObject({ streamPath: picked.streamPath, sizeBytes: 2 })

  const { folders } = (await ann.send('GET', '~/folders')).body
  // With `folderId` null the project goes below the common projects folder. The checks by index
  // rely on that parent being listed first and the bundle second.
  expect(folders[0]).toMatchObject({ name: 'Video Projects', kind: null })
  expect(folders[1]).toMatchObject({ name: 'Trip', kind: 'video_project', projectFileId: fileId })
  expect((await ann.send('GET', `~/files/${own.id}`)).body.file.folderId).toBe(folders[1].id)
  expect((await ann.send('GET', `~/files/${picked.id}`)).body.file.folderId).toBeNull()

  // The composition is unchanged and only the name differs, so this save exercises the rename, and
  // the bundle folder has to follow.
  await save(fileId, { projectName: 'Journey', baseHash: contentHash })
  expect((await ann.send('GET', '~/folders')).body.folders[1].name).toBe('Journey')
  // The other direction: renaming the file renames the project, with the file ending cut off.
  await ann.send('PATCH', `~/files/${fileId}`, { displayName: 'Voyage.tmvx' })
  expect((await open(fileId)).projectName).toBe('Voyage')
  // Moving the project file must take its whole bundle along, so it is the parent of the bundle
  // folder that becomes null.
  await ann.send('POST', '~/files/bulk-move', { fileIds: [fileId], folderId: null })
  expect((await ann.send('GET', '~/folders')).body.folders[1]).toMatchObject({
    name: 'Voyage',
    parentFolderId: null,
  })
  // An unknown folder is refused. `create` then yields undefined, which `??` turns into a word to
  // compare; had a project been made, its object would fail the check.
  expect((await create({ folderId: 'gone' })) ?? 'refused').toBe('refused')
})

test('a save over a version it has not seen is refused, one that changes nothing is not', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, save } = projectsOf(ann)
  const { fileId, contentHash } = await create()
  const second = { ...composition, width: 1080 }
  const saved = (await save(fileId, { composition: second, baseHash: contentHash })).body.data
  expect(saved.contentHash).not.toBe(contentHash)
  // The base is out of date by now, but the content equals what is stored, so repeating a save
  // whose answer got lost does no harm.
  expect((await save(fileId, { composition: second, baseHash: contentHash })).status).toBe(200)
  // another window of the same installation speaks for the same client
  const late = await save(fileId, { composition: { ...composition, width: 720 }, baseHash: contentHash })
  // The stored width is 1080, the base stands for 1920 and the new content has 720. Neither the
  // base nor the content matches the stored version, so the save is refused.
  expect(late).toMatchObject({ status: 409, body: { code: 'stale_write' } })
  expect(late.body.serverHash).toBeDefined()
  // A null base overwrites whatever is there. Going back to the first composition gives the first
  // hash again, so the hash depends on content and not on the client or the time.
  expect((await save(fileId, { composition, baseHash: null, clientId: 'phone' })).body.data.contentHash).toBe(
    contentHash,
  )
  // Puts `width` last without changing any value; the hash has to stay the same whatever the order
  // of keys.
  const { width, ...others } = composition
  const reordered = await save(fileId, { composition: { ...others, width }, baseHash: contentHash })
  expect(reordered.body.data.contentHash).toBe(contentHash)
})

test('one client at a time writes a project; the lease lapses, is taken over or given back', async () => {
  const cloud = await testCloud()
  const ann = await cloud.person('ann')
  const { create, save, lease, at } = projectsOf(ann)
  const { fileId } = await create()
  // A heartbeat names the generation it was granted, so a holder that has been replaced can be
  // told from the present one.
  const beat = (clientId: string, generation: number) =>
    ann.send('POST', `${at}/${fileId}/lease/heartbeat`, { clientId, generation })
  const first = (await lease(fileId, 'laptop')).body.data.grant
  const held = await lease(fileId, 'phone')
  expect(held).toMatchObject({
    status: 409,
    body: { code: 'project_held', holder: { deviceLabel: 'the laptop' } },
  })
  expect(held.body.holder.userName).toBe('ann Doe')

  const taken = (await lease(fileId, 'phone', true)).body.data.grant
  expect(taken.generation).toBeGreaterThan(first.generation)
  // The same refusal is expected for a heartbeat and for a save, and it names the new holder so
  // that the old client can say who took over.
  const lost = { status: 409, body: { code: 'lease_lost', holder: { deviceLabel: 'the phone' } } }
  expect(await beat('laptop', first.generation)).toMatchObject(lost)
  // Sent as 'laptop', the default client, which no longer holds the lease.
  expect(await save(fileId)).toMatchObject(lost)

  cloud.wait(91_000)
  expect((await beat('phone', taken.generation)).status).toBe(200) // asleep, but nobody else came
  cloud.wait(91_000)
  // No `takeover` is sent here. After 91 seconds without a heartbeat the phone's lease no longer
  // stands in the way, whereas at the start of the test the same kind of request got a 409.
  expect((await lease(fileId, 'laptop')).status).toBe(200)
  await ann.send('DELETE', `${at}/${fileId}/lease?clientId=laptop`)
  expect((await ann.send('GET', `${at}/${fileId}/lease`)).body.data.holder).toBeNull()
  // With the lease given back, a client that holds none may save.
  expect((await save(fileId, { clientId: 'phone' })).status).toBe(200)
})

test('deleting a project bins its media but not what a fork still uses; restoring it brings all back', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, open, at } = projectsOf(ann)
  const [shared, own] = [await ann.upload('shared.mp4', 'x'), await ann.upload('own.mp4', 'y')]
  const clips = [{ orgFileId: shared.id }, { orgFileId: own.id }]
  const original = await create({
    composition: { clips },
    mediaRefs: [refTo(shared), refTo(own)],
    adoptFileIds: [shared.id, own.id],
  })
  // The fork keeps just the first clip and sends no `mediaRefs`. That its media still lists
  // `shared` shows that ids are also gathered from the composition.
  const fork = (
    await ann.send('POST', `${at}/${original.fileId}/fork`, {
      projectName: 'Trip',
      composition: { clips: clips.slice(0, 1) },
    })
  ).body.data
  expect((await open(fork.fileId)).media).toMatchObject([{ orgFileId: shared.id, missing: false }])
  const impact = (await ann.send('GET', `${at}/${original.fileId}/delete-impact`)).body.data
  // The 1 is `shared`, which the fork uses too; `own` belongs to the original alone.
  expect(impact).toMatchObject({ fileCount: 2, keptForOtherProjects: 1 })

  await ann.send('DELETE', `${at}/${original.fileId}`)
  // `shared` was adopted into the original's bundle, yet it must outlive that bundle as long as
  // the fork names it.
  expect((await open(fork.fileId)).media[0].missing).toBe(false)
  expect((await ann.send('GET', `~/files/${own.id}`)).status).toBe(404)
  await ann.send('POST', `~/files/${original.fileId}/restore`, {})
  expect((await open(original.fileId)).media).toMatchObject([{ missing: false }, { missing: false }])
  const { folders } = (await ann.send('GET', '~/folders')).body
  // Checks that both bundle folders exist, whatever their order and whatever other folders are
  // listed.
  expect(folders.map((folder: { projectFileId: string }) => folder.projectFileId)).toEqual(
    expect.arrayContaining([original.fileId, fork.fileId]),
  )
})

test('media that went to the bin with its project comes back for one that goes on with it', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, open, at } = projectsOf(ann)
  const [film, dropped] = [await ann.upload('film.mp4', 'x'), await ann.upload('dropped.mp4', 'y')]
  const content = {
    composition: { clips: [{ orgFileId: film.id }, { orgFileId: dropped.id }] },
    mediaRefs: [refTo(film), refTo(dropped)],
  }
  // Both files are adopted, so they lie in the bundle and would go to the bin along with the
  // project.
  const { fileId } = await create({ ...content, adoptFileIds: [film.id, dropped.id] })
  await ann.send('DELETE', `~/files/${dropped.id}`) // by itself, which is meant
  await ann.send('DELETE', `${at}/${fileId}`)
  // Nothing is adopted this time; naming the files is enough. `film` went with its project and
  // returns, while `dropped` was deleted by itself before that and stays in the bin.
  const next = await create(content)
  expect((await open(next.fileId)).media).toMatchObject([{ missing: false }, { missing: true }])
})

// `order` holds indexes into the pair of original and copy, so [1, 0] deletes the copy first.
test.each([
  { first: 'the original', order: [0, 1] },
  { first: 'its copy', order: [1, 0] },
])('a copy comes back from the bin with the film it shares, when $first went first', async ({ order }) => {
  const ann = await (await testCloud()).person('ann')
  const { create, open, at } = projectsOf(ann)
  const film = await ann.upload('film.mp4', 'x')
  const content = { composition: { clips: [{ orgFileId: film.id }] }, mediaRefs: [refTo(film)] }
  const original = await create({ ...content, adoptFileIds: [film.id] })
  const copy = await create(content)
  // One at a time, since the order is the point. At the first deletion the other project still
  // uses the film; after the second no live project does, and restoring the copy must find the
  // film either way.
  for (const index of order) await ann.send('DELETE', `${at}/${[original, copy][index].fileId}`)

  await ann.send('POST', `~/files/${copy.fileId}/restore`, {})
  // The original is still in the bin and is wiped here. The film must not go with it, although it
  // was adopted by the original and not by the copy.
  await ann.send('POST', '~/files/recycle-bin/empty', {})
  expect((await open(copy.fileId)).media).toMatchObject([{ missing: false }])
})

test('a project comes back with the footage of the folder that was deleted with both in it', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, open } = projectsOf(ann)
  // The upload makes the folder 'Trip', and the project is then created in that same folder. The
  // film is not adopted, so it lies beside the bundle and not in it.
  const film = await ann.upload('film.mp4', 'x', { folderPath: 'Trip' })
  const content = { composition: { clips: [{ orgFileId: film.id }] }, mediaRefs: [refTo(film)] }
  const { fileId } = await create({ ...content, folderId: film.folderId })
  await ann.send('DELETE', `~/folders/${film.folderId}`)
  // Only the project file is restored, not the folder, and the film has to come back through the
  // project that names it.
  await ann.send('POST', `~/files/${fileId}/restore`, {})
  expect((await open(fileId)).media).toMatchObject([{ missing: false }])
})

test('a public project opens elsewhere as a copy with its own media; others do not open at all', async () => {
  const cloud = await testCloud()
  const [ann, bob] = [await cloud.person('ann'), await cloud.person('bob')]
  const [clip, song] = [await ann.upload('clip.mp4', 'film'), await ann.upload('song.mp3', 'la')]
  const { create, at } = projectsOf(ann)
  // The song appears only in the composition, behind a `music:` prefix, and not in `mediaRefs`.
  // The later count of 2 copied files shows that it is found there.
  const { fileId } = await create({
    composition: { clips: [{ orgFileId: clip.id }, { orgFileId: `music:${song.id}` }] },
    mediaRefs: [refTo(clip)],
  })
  const { open } = projectsOf(bob)
  // Undefined means refused: a project created without a visibility is not open to Bob.
  expect(await open(fileId)).toBeUndefined()
  await ann.send('PATCH', `${at}/${fileId}/visibility`, { visibility: 'public' })
  const copy = await open(fileId)
  // `fileId` is null because Bob gets content to work on and not a project file of his own.
  expect(copy).toMatchObject({ fileId: null, foreign: true, copiedMedia: 2 })
  expect(JSON.stringify(copy)).not.toContain(clip.id)
  expect((await bob.send('GET', copy.media[0].streamPath)).body).toBe('film')
  // The prefix stays and the id behind it is swapped for that of Bob's copy, so the music address
  // works with his rights.
  const track = copy.composition.clips[1].orgFileId.replace('music:', '')
  expect((await bob.send('GET', `~/content/music-tracks/${track}/stream`)).body).toBe('la')
  const again = await open(fileId)
  // Opening again finds the copies made before: none are added and the id is the same.
  expect(again).toMatchObject({ copiedMedia: 0, media: [{ orgFileId: copy.media[0].orgFileId }] })
})

test('the downloaded file of a deleted project still opens with its clips', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, at } = projectsOf(ann)
  const film = await ann.upload('film.mp4', 'x')
  const content = { composition: { clips: [{ orgFileId: film.id }] }, mediaRefs: [refTo(film)] }
  const { fileId } = await create({ ...content, adoptFileIds: [film.id] })
  const { file } = (await ann.send('GET', `~/files/${fileId}`)).body
  const form = new FormData()
  // The bytes are fetched before the deletion, as a person would have them on disk.
  form.append('file', new File([(await ann.send('GET', file.streamPath)).body], 'Trip.tmvx'))
  await ann.send('DELETE', `${at}/${fileId}`)
  const opened = (await ann.send('POST', '~/video-editor/video-projects/open-upload', form)).body.data
  // The film went to the bin with its project. Opening brings back that same file, hence 0 copies.
  expect(opened).toMatchObject({ copiedMedia: 0, media: [{ missing: false }] })
  // Emptying the bin proves that the film really left it; had it only been reported as present,
  // its stream would be gone now.
  await ann.send('POST', '~/files/recycle-bin/empty', {})
  expect((await ann.send('GET', opened.media[0].streamPath)).body).toBe('x')
})

test('a project file brings the clips of a public project along, and nobody’s private ones', async () => {
  const cloud = await testCloud()
  const [ann, bob] = [await cloud.person('ann'), await cloud.person('bob')]
  const [shared, secret] = [await ann.upload('shared.mp4', 'film'), await ann.upload('secret.mp4', 'no')]
  const content = {
    composition: { clips: [{ orgFileId: shared.id }, { orgFileId: secret.id }] },
    mediaRefs: [refTo(shared), refTo(secret)],
  }
  // A project that only names somebody's file gives no right to it, however public it is.
  await projectsOf(bob).create({ ...content, visibility: 'public' })
  // A file made by hand can name any ids, so what it says must not count as a right to them.
  const projectFile = () =>
    JSON.stringify({ format: 'tovu-mallo-project', version: 1, projectName: 'Trip', ...content })
  const openFile = async () => {
    const form = new FormData()
    form.append('file', new File([projectFile()], 'Trip.tmvx'))
    return (await bob.send('POST', '~/video-editor/video-projects/open-upload', form)).body.data
  }
  // Only Bob's own public project names the two files so far, so both stay missing.
  expect((await openFile()).media).toMatchObject([{ missing: true }, { missing: true }])

  const { create, at } = projectsOf(ann)
  const uses = (file: { id: string }) => ({
    composition: { clips: [{ orgFileId: file.id }] },
    mediaRefs: [refTo(file)],
  })
  // Ann owns `shared` and uses it in a public project, which opens it to others. `secret` is used
  // only in a project created without that visibility.
  const { fileId } = await create({ ...uses(shared), visibility: 'public' })
  await create(uses(secret))
  const opened = await openFile()
  expect(opened).toMatchObject({ copiedMedia: 1, media: [{ missing: false }, { missing: true }] })
  expect((await bob.send('GET', opened.media[0].streamPath)).body).toBe('film')
  const folders = (await bob.send('GET', '~/folders')).body.folders as { id: string; name: string }[]
  const { folderId } = (await bob.send('GET', `~/files/${opened.media[0].orgFileId}`)).body.file
  expect(folders.find(({ id }) => id === folderId)?.name).toBe('Trip')
  expect(folders.map(({ name }) => name)).toContain('Shared media')

  // Bob's copy goes to the bin, so the next opening has to copy the clip afresh, which the count
  // of 1 below confirms.
  await bob.send('DELETE', `~/files/${opened.media[0].orgFileId}`)
  // The same content, now as a stored file. It opens under its own id and is not foreign.
  const uploaded = await bob.upload('Trip.tmvx', projectFile())
  const own = await projectsOf(bob).open(uploaded.id)
  expect(own).toMatchObject({ fileId: uploaded.id, foreign: false, copiedMedia: 1 })
  const again = await projectsOf(bob).open(uploaded.id)
  // Equal hash and media show that the ids of the copies were kept in the project, so opening it
  // twice does not change it again.
  expect(again).toMatchObject({ contentHash: own.contentHash, media: own.media })

  // Once Ann's project is no longer public and Bob's copy is deleted, nothing gives him the clip
  // any more. His own public project still names it, which does not help.
  await ann.send('PATCH', `${at}/${fileId}/visibility`, { visibility: 'org_only' })
  await bob.send('DELETE', `~/files/${own.media[0].orgFileId}`)
  expect((await openFile()).media[0].missing).toBe(true)
})

test('a downloaded project file opens again from the device and as an uploaded file', async () => {
  const ann = await (await testCloud()).person('ann')
  const { create, open, save } = projectsOf(ann)
  const { fileId } = await create()
  const { file } = (await ann.send('GET', `~/files/${fileId}`)).body
  const bytes = (await ann.send('GET', file.streamPath)).body
  const form = new FormData()
  form.append('file', new File([bytes], 'project.tmvx'))
  const opened = (await ann.send('POST', '~/video-editor/video-projects/open-upload', form)).body.data
  // Foreign even though Ann made it: a file from the device is not tied to a stored project.
  expect(opened).toMatchObject({ foreign: true, projectName: 'Trip', composition })

  // An upload is not a project yet; opening it registers it and moves it into the common projects
  // folder, as the folder check below expects.
  const loose = await ann.upload('Loose.tmvx', bytes)
  const { contentHash } = await open(loose.id)
  const { folders } = (await ann.send('GET', '~/folders')).body
  expect((await ann.send('GET', `~/files/${loose.id}`)).body.file.folderId).toBe(folders[0].id)
  expect((await save(loose.id, { projectName: 'Loose end', baseHash: contentHash })).status).toBe(200)
  // Saving under a new name renames the file too, with the ending added again.
  expect((await ann.send('GET', `~/files/${loose.id}`)).body.file.displayName).toBe('Loose end.tmvx')
  const other = await ann.upload('Broken.tmvx', 'not a project')
  // The ending is right, so the 422 is about the content.
  expect((await ann.send('POST', `~/video-editor/open-project/${other.id}`, {})).status).toBe(422)
})

/*
 * Drives the template routes of a real cloud over HTTP: saving a project as a template, listing,
 * publishing, using and deleting it, and making projects from the starters in the catalog.
 * Projects are built by posting compositions made of small clip objects, and people are signed up
 * through the cloud itself. The order inside a test matters, because later requests use the ids
 * and slot keys that earlier answers returned, and the first test destroys the original uploads
 * between saving the template and using it.
 */
import { expect, test } from 'vitest'
import { type Person, testCloud } from '../testing/testCloud'

const at = '~/video-editor/templates'

/**
 * Later fields win, so a test can replace any default. The start at 500 ms into the source is
 * there to be seen going back to 0 once a slot is filled with another file.
 */
const clip = (id: string, fields: object) => ({
  id,
  trackId: 'main',
  sourceType: 'file',
  startMs: 0,
  durationMs: 3000,
  inMs: 500,
  label: id,
  ...fields,
})

/**
 * Answers the project's file id, which the template routes take as fromFileId or intoFileId.
 */
async function projectOf(person: Person, clips: object[], more: object = {}): Promise<string> {
  const composition = { width: 1080, height: 1920, tracks: [], clips, ...more }
  const sent = { projectName: 'Trip', composition, mediaRefs: [] }
  return (await person.send('POST', '~/video-editor/video-projects', sent)).body.data.fileId
}

test('a template keeps its media when the originals are gone, and asks for the rest', async () => {
  const ann = await (await testCloud()).person('ann')
  const [intro, song] = [await ann.upload('intro.mp4', 'film'), await ann.upload('song.mp3', 'music')]
  // Four kinds of source: an uploaded file, a music track, a file known only to one device, and
  // text. The beach clip starts at 3000 and runs 3000, so the template is expected to last 6000
  // ms.
  const fromFileId = await projectOf(ann, [
    clip('intro', { orgFileId: intro.id, srcUrl: 'http://elsewhere/x' }),
    clip('song', { orgFileId: `music:${song.id}` }),
    clip('beach', { orgFileId: 'local:grant', startMs: 3000, speed: 2, color: { warmth: 4 } }),
    clip('title', { sourceType: 'text', text: { content: 'A & <b>', captionAnim: {} } }),
  ])
  // The last slot names a clip that isn't in the project. toMatchObject compares arrays at their
  // full length, so the two slots expected below also prove that this one was dropped.
  const slots = [
    { clipId: 'beach', kind: 'media', label: 'Your view' },
    { clipId: 'title', kind: 'text', label: 'Headline' },
    { clipId: 'gone', kind: 'media', label: 'No such clip' },
  ]
  const saved = await ann.send('POST', at, { fromFileId, name: ' Season opener ', category: 'promo', slots })
  expect(saved.status).toBe(200)
  const [template] = (await ann.send('GET', at)).body.data.org
  expect(template).toMatchObject({
    slug: 'season-opener',
    name: 'Season opener',
    category: 'promo',
    status: 'draft',
    width: 1080,
    height: 1920,
    durationMs: 6000,
    slots: [
      { kind: 'media', label: 'Your view', durationMs: 3000 },
      { kind: 'text', label: 'Headline' },
    ],
  })
  // The poster is a data URL, so the picture is what follows the comma. The title's words stand in
  // markup there and have to be escaped.
  const poster = Buffer.from(template.posterUrl.split(',')[1], 'base64').toString()
  expect(poster).toContain('A &amp; &lt;b&gt;')

  // Deleting alone leaves the files in the recycle bin; emptying it takes the originals away, so
  // that using the template has to rely on copies.
  for (const file of [intro, song]) await ann.send('DELETE', `~/files/${file.id}`)
  await ann.send('POST', '~/files/recycle-bin/empty', {})
  // Only the receiving project has cloudSync set, so finding it in the filled composition shows
  // that it came from there and not from the template.
  const intoFileId = await projectOf(ann, [], { cloudSync: true })
  const [view, headline] = template.slots
  const photo = await ann.upload('view.png', 'x')
  const use = async (fills: object) =>
    (await ann.send('POST', `${at}/${template.id}/use`, { intoFileId, fills })).body.data

  const filled = await use({ [view.key]: { orgFileId: photo.id }, [headline.key]: { text: ' Hello ' } })
  const [film, music, beach, title] = filled.composition.clips
  expect(filled.composition.cloudSync).toBe(true)
  expect(film).not.toHaveProperty('srcUrl')
  expect(film.orgFileId).not.toBe(intro.id)
  // The clip carries the id of a copy. Reading the stream proves that the copy holds the bytes of
  // the deleted upload.
  const { streamPath } = filled.media.find((item: { orgFileId: string }) => item.orgFileId === film.orgFileId)
  expect((await ann.send('GET', streamPath)).body).toBe('film')
  // The clip names a track as "music:" and its id, while the stream route takes the bare id.
  const track = music.orgFileId.replace('music:', '')
  expect((await ann.send('GET', `~/content/music-tracks/${track}/stream`)).body).toBe('music')
  // The look of the clip stays, but what belonged to the old footage goes: inMs falls from 500 to
  // 0 and speed disappears.
  expect(beach).toMatchObject({ orgFileId: photo.id, inMs: 0, color: { warmth: 4 }, label: 'view.png' })
  expect(beach).not.toHaveProperty('slot')
  expect(beach).not.toHaveProperty('speed')
  expect(title.text).toEqual({ content: 'Hello' })

  // Without fills both slots stay open: the media slot has no file, and the text slot keeps the
  // template's own words.
  const skipped = await use({})
  expect(skipped.composition.clips[0].orgFileId).toBe(film.orgFileId) // copied once
  expect(skipped.composition.clips[2]).toMatchObject({ slot: { kind: 'media', label: 'Your view' } })
  expect(skipped.composition.clips[2]).not.toHaveProperty('orgFileId')
  expect(skipped.composition.clips[3].text.content).toBe('A & <b>')
})

test('what a template can’t be made of or filled with is refused with the reason', async () => {
  const cloud = await testCloud()
  const [ann, bob] = [await cloud.person('ann'), await cloud.person('bob')]
  const fromFileId = await projectOf(ann, [clip('beach', { orgFileId: 'local:grant', label: 'Beach' })])
  const note = await ann.upload('note.txt', 'x')
  // The body is spread last, so each call below spoils just one thing in a request that is
  // otherwise the same.
  const save = (body: object) => ann.send('POST', at, { fromFileId, name: 'Trip', ...body })
  expect((await save({ name: ' ' })).status).toBe(422)
  expect((await save({ fromFileId: note.id })).status).toBe(422)
  expect((await save({ platform: true })).status).toBe(403)
  // A file that lies on one device can't go into a template. Once a slot stands in for that clip,
  // the same request succeeds.
  expect((await save({})).body.error).toContain('“Beach” is only on this computer.')
  const slots = [{ clipId: 'beach', kind: 'media', label: 'View' }]
  const { id } = (await save({ slots })).body.data

  // Bob uses a project of his own, so the 404 is about the template and not about the target.
  const theirs = await projectOf(bob, [])
  expect((await bob.send('POST', `${at}/${id}/use`, { intoFileId: theirs })).status).toBe(404)
  expect((await bob.send('DELETE', `${at}/${id}`)).status).toBe(404)
  // Files named in the fills are looked up before any clip is filled, so one unknown id refuses
  // the whole request.
  const fills = { 'slot-1': { orgFileId: 'no-such-file' } }
  expect((await ann.send('POST', `${at}/${id}/use`, { intoFileId: fromFileId, fills })).status).toBe(404)

  await ann.send('POST', `${at}/${id}/publish`, {})
  expect((await ann.send('GET', at)).body.data.org[0].status).toBe('published')
  await ann.send('DELETE', `${at}/${id}`)
  expect((await ann.send('GET', at)).body.data.org).toEqual([])
})

test('every starter makes a project, with each of its slots filled or left open', async () => {
  const ann = await (await testCloud()).person('ann')
  const intoFileId = await projectOf(ann, [])
  const photo = await ann.upload('view.png', 'x')
  const { catalog } = (await ann.send('GET', at)).body.data
  // With an empty catalog the loop below would check nothing and still pass.
  expect(catalog.length).toBeGreaterThan(5)
  for (const { id, slots } of catalog) {
    // One photo serves for all media slots, since a still can't be too short for a clip.
    const fills = Object.fromEntries(
      slots.map(({ key, kind }: { key: string; kind: string }) => [
        key,
        kind === 'media' ? { orgFileId: photo.id } : { text: 'Hello' },
      ]),
    )
    const use = async (sent: object) =>
      (await ann.send('POST', `${at}/${id}/use`, { intoFileId, fills: sent })).body.data.composition.clips
    // A filled clip loses its slot field, so the clips that still have one are the open ones.
    const open = (clips: { slot?: object }[]) => clips.filter(({ slot }) => slot).length
    // The id is the message of the assertion, so a failure names the starter.
    expect([open(await use({})), open(await use(fills))], id).toEqual([slots.length, 0])
  }
})

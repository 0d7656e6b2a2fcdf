/*
 * Checks which files can be reached through grants, how long grants last and who gets them back,
 * and then the stash, whose files are reached by grants as well. Every test starts with a new
 * folder, store and LocalMedia. A further LocalMedia on the same folder and store plays a restart:
 * what it knows of earlier grants, it has read from there.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { beforeEach, expect, test } from 'vitest'
import type { AppWindow, IncomingBytes } from '../platform/types'
import type { KeyValueStore } from './keyValueStore'
import { grantsKey, LocalMedia } from './localMedia'
import { isOffLimits } from './mediaPlaces'
import { headroomBytes, MediaStash, stashAnswers } from './mediaStash'
import { storeIn, temporaryFolder } from './testing/temporary'

let folder: string
let store: KeyValueStore
let media: LocalMedia
beforeEach(async () => {
  folder = await temporaryFolder()
  store = await storeIn(folder)
  media = new LocalMedia(join(folder, 'data'), store)
})

async function file(path: string, content = 'film') {
  const whole = join(folder, path)
  // `join` works on the text alone, so `..` gives the parent before the file exists. The default
  // content is four bytes long, which the sizes expected below rely on.
  await mkdir(join(whole, '..'), { recursive: true })
  await writeFile(whole, content)
  return whole
}

test('a drop answers in order: one grant per file, null for what may not be used', async () => {
  const clip = await file('clips/a.MP4')
  // Between the two clips come an empty path, a file of the wrong kind, a missing file and a
  // folder. Each must keep its place as null, and the repeated clip must get its first grant
  // again.
  const drop = [clip, '', await file('clips/notes.txt'), join(folder, 'clips/gone.mp4'), folder, clip]
  const [first, ...others] = await media.grantDropped(drop)
  expect(first).toMatchObject({
    name: 'a.MP4',
    sizeBytes: 4,
    mimeType: 'video/mp4',
    url: `tovu-local://${first?.id}`,
  })
  expect(others).toEqual([null, null, null, null, first])
  // Whatever follows the id in the url, be it path, query or fragment, doesn't change the file.
  expect(media.pathForUrl(`${first?.url}/x?y#z`)).toBe(clip)
  // Of 250 paths only 200 are answered, so a longer drop is cut.
  expect(await media.grantDropped(Array<string>(250).fill(''))).toHaveLength(200)
})

// Upper case makes no difference to a system folder, names are compared as whole parts of the
// path, and `.ssh` counts only directly below the home folder.
test.each([
  ['/etc/x.png', true],
  ['/ETC/x.png', true],
  ['/etcetera/x.png', false],
  ['/home/ann/.ssh/x.png', true],
  ['/home/ann/Videos/.ssh/x.png', false],
])('%s is off limits: %s', (path, expected) => {
  expect(isOffLimits(path, '/home/ann')).toBe(expected)
})

test('a home below a system folder is a home all the same', () => {
  // Ann's own home is exempt from the rule for the system folder around it, but her `.ssh` is not,
  // and neither is the home of somebody else.
  const paths = [
    '/var/home/ann/Videos/x.mp4',
    '/var/home/ann/.ssh/x.png',
    '/var/home/eve/x.mp4',
    '/etc/x.png',
  ]
  expect(paths.map(path => isOffLimits(path, '/var/home/ann'))).toEqual([false, true, true, true])
})

test('grants survive a restart where the person once chose files, and end together', async () => {
  const [chosen] = await media.grantChosen([await file('clips/a.mp4')])
  const [beside] = await media.regrant([await file('clips/b.mp4')])
  // Choosing `a.mp4` opened its folder to `b.mp4` beside it, but not to the folder itself, to a
  // file elsewhere or to something that is no path.
  expect(await media.regrant([join(folder, 'clips'), await file('other/c.mp4'), 7])).toEqual([
    null,
    null,
    null,
  ])
  // This pair is well formed but names a file in a folder where nobody chose anything. It and the
  // broken entry stand first, so the good pairs behind them must still be read.
  const strange = ['1', join(folder, 'other/c.mp4')]
  const pairs = JSON.parse(store.get(grantsKey) ?? '') as unknown[]
  store.set(grantsKey, JSON.stringify([strange, 'broken', ...pairs]))

  const later = new LocalMedia(join(folder, 'data'), store)
  expect(later.pathForGrant(chosen?.id ?? '')).toBe(join(folder, 'clips/a.mp4'))
  expect(later.pathForGrant(beside?.id ?? '')).toBe(join(folder, 'clips/b.mp4'))
  expect(later.pathForGrant('1')).toBeNull()

  later.revokeAll()
  expect(later.pathForGrant(chosen?.id ?? '')).toBeNull()
  expect(store.entries()).toEqual([])
})

test('who signs in again gets back what they had chosen, and nobody else does', async () => {
  const [hers] = await media.grantChosen([await file('clips/a.mp4')])
  media.revokeAll('ada')
  // Bo has nothing to get back, and neither Ada's grant nor the folder she last used may show up
  // for him.
  media.giveBack('bo')
  expect(media.pathForGrant(hers?.id ?? '')).toBeNull()
  expect(media.lastFolder).toBeUndefined()
  const [his] = await media.grantChosen([await file('other/b.mp4')])
  media.revokeAll('bo')

  // What was put aside under a name lies in the store, so a new instance can give it back.
  const later = new LocalMedia(join(folder, 'data'), store)
  later.giveBack('ada')
  expect(later.pathForGrant(hers?.id ?? '')).toBe(join(folder, 'clips/a.mp4'))
  expect(later.pathForGrant(his?.id ?? '')).toBeNull()

  // Her session ends, he signs in over it, and her other window signs out after that.
  new LocalMedia(join(folder, 'data'), store).giveBack('bo')
  const last = new LocalMedia(join(folder, 'data'), store)
  // Bo is the current person by now, so a late sign-out in Ada's name must leave his grants alone.
  last.revokeAll('ada')
  const reached = () => [hers, his].map(file => last.pathForGrant(file?.id ?? '') !== null)
  expect([last.person, reached()]).toEqual(['bo', [false, true]])
  last.giveBack('ada')
  expect(reached()).toEqual([true, false])
})

test('the oldest of more than 2000 grants ends', async () => {
  const renders = join(folder, 'data/renders')
  // These fill the list exactly, so one more grant pushes out `old-0` and nothing else. The files
  // needn't exist for their grants to be loaded.
  const pairs = Array.from({ length: 2000 }, (_, i) => [`old-${i}`, join(renders, `${i}.mp4`)])
  store.set(grantsKey, JSON.stringify(pairs))
  const full = new LocalMedia(join(folder, 'data'), store)
  const added = await full.grantShellFile(await file('data/renders/new.mp4'))
  expect(full.pathForGrant(added?.id ?? '')).not.toBeNull()
  expect(full.pathForGrant('old-0')).toBeNull()
  expect(full.pathForGrant('old-1')).not.toBeNull()
  // The file exists and is a film, but it lies outside the data folder, so the shell gets no grant
  // for it.
  expect(await full.grantShellFile(await file('clips/a.mp4'))).toBeNull()
})

/**
 * The size is announced beside the stream. `text.length` equals the number of bytes only for plain
 * ASCII, so keep to that in these tests.
 */
const bytes = (text: string) =>
  Object.assign(Readable.from([Buffer.from(text)]), { size: text.length }) as IncomingBytes

test('stashed media keeps its id through a sign-out, until it is released', async () => {
  const stash = new MediaStash(media)
  // Only the last part of the given name is kept, so no folder in it reaches the stash.
  const stored = await stash.stash(bytes('film'), '/tmp/my clip.webm')
  if (!stored.ok) throw new Error(stored.reason)
  const { id, name } = stored.file
  expect([name, stored.relPath]).toEqual(['my clip.webm', `${id}/my clip.webm`])
  expect(await stash.list()).toEqual([{ relPath: stored.relPath, bytes: 4, mtimeMs: expect.any(Number) }])

  media.revokeAll()
  expect(media.pathForGrant(id)).toBeNull()
  // The id is also the name of the file's folder in the stash, so the relative path is enough to
  // restore the same grant.
  expect(await stash.regrant(stored.relPath)).toEqual(stored.file)
  expect(media.pathForGrant(id)).not.toBeNull()

  const outside = await file('data/precious/film.mp4')
  // Only the path of a stashed file may be released: not nothing, its folder, the whole stash, a
  // way out of it, an absolute path or a file that isn't there.
  for (const path of ['', id, '.', `../precious/film.mp4`, outside, `${id}/none`]) {
    expect(await stash.release(path)).toBe(false)
  }
  expect(await stash.release(stored.relPath)).toBe(true)
  expect(await stash.list()).toEqual([])
})

test('a stash that the disk has no room for leaves nothing behind', async () => {
  // Exactly the size plus the headroom is enough, and one byte less is refused. The refusal names
  // the 4 bytes of the file without the headroom.
  const needs = 4 + headroomBytes
  const roomy = await new MediaStash(media, async () => needs).stash(bytes('film'), '')
  expect(roomy).toMatchObject({ ok: true, file: { name: 'media' } })
  const tight = new MediaStash(media, async () => needs - 1)
  expect(await tight.stash(bytes('film'), 'a')).toEqual({
    ok: false,
    reason: 'disk-full',
    freeBytes: needs - 1,
    neededBytes: 4,
  })
  // The stream breaks at its first read, which happens only after `broken` has been assigned.
  const broken = Object.assign(new Readable({ read: () => broken.destroy(new Error('lost')) }), { size: 4 })
  const lost = await new MediaStash(media).stash(broken, 'a')
  expect(lost).toEqual({ ok: false, reason: 'write-failed', message: 'lost' })
  // The one entry is the roomy stash's file: all three use the same `media`, and neither failure
  // added anything.
  expect(await tight.list()).toHaveLength(1)
  // A text in place of bytes is answered with a failure; the call itself doesn't reject.
  const noBytes = stashAnswers(tight)['tovu:stash-media']({} as AppWindow, { data: 'film' })
  expect(await noBytes).toMatchObject({ message: 'no bytes' })
})

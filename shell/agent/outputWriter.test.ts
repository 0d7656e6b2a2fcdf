/*
 * Tests saveOutput on real files, links and a local HTTP server. A helper lays out a home and a
 * renders folder side by side, and each test asks for a save and looks at what is left on disk.
 * Folder listings matter as much as contents, since an unfinished copy lies beside its destination
 * under a hidden name until it is moved into place.
 */
import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../testing/temporary'
import { saveOutput } from './outputWriter'

async function place() {
  const folder = await temporaryFolder()
  const [home, renders] = [join(folder, 'home'), join(folder, 'renders')]
  await mkdir(join(home, 'films'), { recursive: true })
  await mkdir(join(renders, 'r1'), { recursive: true })
  const rendered = join(renders, 'r1/video.mp4')
  await writeFile(rendered, 'film')
  const save = (request: Parameters<typeof saveOutput>[0]) => saveOutput(request, renders, home)
  return { folder, home, rendered, save }
}

test('a render is written into new folders, through links, and in the place of an older file', async () => {
  const { home, rendered, save } = await place()
  const path = join(home, 'site/public/Hero.MP4')
  // Neither folder below home exists yet, and ".MP4" passes because extensions are compared in
  // lower case. The size is the 4 bytes of "film".
  expect(await save({ destinationPath: path, sourcePath: rendered })).toEqual({ path, sizeBytes: 4 })

  await writeFile(join(home, 'films/old.mp4'), 'older film')
  await symlink(join(home, 'films/old.mp4'), join(home, 'link.mp4'))
  await save({ destinationPath: join(home, 'link.mp4'), sourcePath: rendered })
  expect(await readFile(join(home, 'films/old.mp4'), 'utf8')).toBe('film')
  // The listing includes hidden names, so a leftover unfinished copy would show up here.
  expect(await readdir(join(home, 'films'))).toEqual(['old.mp4'])
})

test.each([
  ['', 'is required'],
  ['films/a.mp4', '"films/a.mp4" is not an absolute path'],
  ['HOME/../a.mp4', 'outside the home directory'],
  ['HOME/.config/a.mp4', 'hidden configuration directory'],
  ['HOME/films/.a.mp4', 'hidden configuration directory'],
  ['HOME/films/a.sh', '".sh" is not a media file extension'],
  ['HOME', '"no extension" is not a media file extension'],
  ['HOME/folder.mp4', 'exists and is not a file'],
  ['HOME/outside/a.mp4', 'outside the home directory'],
])('a destination like "%s" is refused', async (destination, reason) => {
  const { folder, home, rendered, save } = await place()
  await mkdir(join(home, 'folder.mp4'))
  // This link leads to the parent of home. A path through it looks acceptable as text and is
  // refused only once the link is resolved.
  await symlink(folder, join(home, 'outside'))
  const destinationPath = destination.replace('HOME', home)
  await expect(save({ destinationPath, sourcePath: rendered })).rejects.toThrow(reason)
})

test('nothing but renders is copied', async () => {
  const { folder, home, save } = await place()
  await writeFile(join(folder, 'secret.mp4'), 'secret')
  const destinationPath = join(home, 'a.mp4')
  for (const sourcePath of [join(folder, 'secret.mp4'), join(folder, 'renders/../secret.mp4')])
    await expect(save({ destinationPath, sourcePath })).rejects.toThrow(
      'not a video that Tovu-Mallo rendered',
    )
  await expect(save({ destinationPath })).rejects.toThrow('Nothing to save')
  // Only the folder from the setup is there: the refused saves left neither a video nor an
  // unfinished copy.
  expect(await readdir(home)).toEqual(['films'])
})

test('a download that breaks off leaves the older file as it was', async () => {
  const { home, save } = await place()
  const server = createServer((request, response) => {
    if (request.url === '/none') return void response.writeHead(404).end()
    // Announces 100 bytes but sends 4, so the client can tell that the body was cut short. The
    // delay gives those bytes time to go out first.
    response.writeHead(200, { 'content-length': '100' }).write('half')
    setTimeout(() => response.destroy(), 20)
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const destinationPath = join(home, 'films/a.mp4')
  await writeFile(destinationPath, 'older film')

  await expect(save({ destinationPath, source: { url: `${origin}/none` } })).rejects.toThrow('HTTP 404')
  await expect(save({ destinationPath, source: { url: `${origin}/half` } })).rejects.toThrow()
  // Both downloads fail before the move, which is the only step that touches the older file.
  expect(await readFile(destinationPath, 'utf8')).toBe('older film')
  expect(await readdir(join(home, 'films'))).toEqual(['a.mp4'])
})

/*
 * Runs ImagePreviews on real files, with a shell script as the decoder. The script adds a line to
 * a log at each run, which lets a test count the decodings. Each call of `previews()` builds a new
 * instance on the same folder and so plays the next start of the application.
 */
import { chmod, mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ImagePreviews } from './imagePreviews'
import { temporaryFolder } from './testing/temporary'

/** A photo and a program in FFmpeg's place, which notes each run and writes its last argument. */
async function setUp(script = 'for last; do :; done; echo jpeg > "$last"') {
  const folder = await temporaryFolder()
  const photo = join(folder, 'photo.HEIC')
  const program = join(folder, 'ffmpeg')
  const runs = join(folder, 'runs')
  await writeFile(photo, 'heic')
  await writeFile(runs, '')
  await writeFile(program, `#!/bin/sh\necho run >> '${runs}'\n${script}\n`)
  await chmod(program, 0o755)
  const previews = () => new ImagePreviews(folder, () => program)
  // Each run ends its line, so one run gives the two pieces `run` and an empty text, less one.
  return { folder, photo, previews, runs: async () => (await readFile(runs, 'utf8')).split('\n').length - 1 }
}

test('a photo is decoded once, for all who ask and for the next start', async () => {
  const { folder, photo, previews, runs } = await setUp()
  const first = previews()
  // The second call comes before the first is answered, so it has to join the work under way.
  const [one, two] = await Promise.all([first.servableFor(photo), first.servableFor(photo)])
  expect(one).toEqual({
    path: expect.stringMatching(/image-previews.[\da-f]{20}\.jpg$/),
    mimeType: 'image/jpeg',
  })
  expect([two, await previews().servableFor(photo)]).toEqual([one, one])
  expect(await runs()).toBe(1)
  await utimes(photo, 1, 1)
  expect(await first.servableFor(photo)).not.toEqual(one)
  const film = join(folder, 'film.mp4')
  // There is no await here: for a film the answer has to be the plain object, not a promise.
  expect(previews().servableFor(film)).toEqual({ path: film, mimeType: 'video/mp4' })
})

test('what a failed run left is never served as a preview', async () => {
  const { folder, photo, previews } = await setUp('for last; do :; done; echo half > "$last"; exit 1')
  // The second instance remembers nothing of the failure and would serve the half file if it lay
  // under the final name.
  for (const run of [previews(), previews()]) {
    expect(await run.servableFor(photo)).toEqual({ path: photo, mimeType: 'image/heic' })
  }
  expect(await readdir(join(folder, 'image-previews'))).toEqual([])
})

test('the newest 400 previews stay', async () => {
  const { folder, photo, previews } = await setUp()
  const kept = join(folder, 'image-previews')
  await mkdir(kept)
  for (let i = 0; i < 405; i++) {
    await writeFile(join(kept, `${i}.jpg`), '')
    await utimes(join(kept, `${i}.jpg`), 1000 + i, 1000 + i)
  }
  // Pruning leaves 400 of the 405 files, 5 to 404, and the new preview is the 401st.
  await previews().servableFor(photo)
  const names = await readdir(kept)
  expect(names).toHaveLength(401)
  expect([names.includes('4.jpg'), names.includes('5.jpg')]).toEqual([false, true])
})

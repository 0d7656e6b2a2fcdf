/*
 * Runs the real FFmpeg through `runFfmpeg` to see which files it opens and which it refuses. A
 * tiny film is made first, and the lists and playlists in the tests point at it, so a list that
 * was followed would find something to show.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { runFfmpeg } from './startFfmpeg'

let folder: string
let film: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovu-ffmpeg-'))
  film = join(folder, 'private.mp4')
  // At FFmpeg's usual 25 pictures per second, 0.2 s make 5 frames, which the last test counts on.
  const inputs = [{ generated: 'color=red:size=64x64:duration=0.2' }]
  expect(await runFfmpeg('ffmpeg', { inputs, output: [film] })).toMatchObject({ isDone: true })
})
afterAll(() => rm(folder, { recursive: true }))

/**
 * A function, since the table below is built before `beforeAll` has set the film's path.
 */
const hls = () => `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:0.2,\nfile://${film}\n#EXT-X-ENDLIST\n`
const dash = () => `<?xml version="1.0"?>
<MPD xmlns="urn:mpeg:dash:schema:mpd:2011" type="static" mediaPresentationDuration="PT1S"><Period><AdaptationSet>
<Representation id="1" mimeType="video/mp4" bandwidth="1"><BaseURL>file://${film}</BaseURL></Representation>
</AdaptationSet></Period></MPD>`

test.each([
  { kind: 'an HLS playlist', text: hls },
  { kind: 'a DASH playlist', text: dash },
  { kind: 'a list of files', text: () => `ffconcat version 1.0\nfile '${film}'\n` },
  { kind: 'a text', text: () => 'The password of the router is on the fridge.\n'.repeat(40) },
])('$kind that calls itself media opens nothing', async ({ text }) => {
  // The ending of a name can sway FFmpeg's guess at the format, so each text is tried under
  // several.
  for (const name of ['clip.mp4', 'photo.png', 'notes.txt']) {
    const file = join(folder, name)
    await writeFile(file, text())
    // Raw pictures go to standard output, so even one that was decoded before a failure would show
    // up as bytes.
    const output = ['-frames:v', '1', '-f', 'rawvideo', 'pipe:1']
    const ran = await runFfmpeg('ffmpeg', { inputs: [{ file }], output })
    expect([ran.isDone, ran.output.length], name).toEqual([false, 0])
  }
})

test('names with colons and commas are plain names, and our own lists are joined', async () => {
  const odd = join(folder, 'http:a,b.mp4')
  const list = join(folder, 'list.txt')
  const copy = ['-c', 'copy', '-f', 'mp4']
  // Outputs are passed on as they stand, so the prefix that inputs are given has to be written out
  // here.
  expect(
    await runFfmpeg('ffmpeg', { inputs: [{ file: film }], output: [...copy, `file:${odd}`] }),
  ).toMatchObject({ isDone: true })
  await writeFile(list, `file '${film}'\nfile '${odd}'\n`)
  const { log } = await runFfmpeg('ffmpeg', { inputs: [{ joined: list }], output: ['-f', 'null', '-'] })
  // Both films were read: 5 frames each.
  expect(log).toMatch(/frame= +10 /)
})

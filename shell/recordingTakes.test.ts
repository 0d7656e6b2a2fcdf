/*
 * Runs RecordingTakes against a temporary folder and, except where the test passes null for it, a
 * real FFmpeg. Each call of takes() builds a new object, so begin, add and finish share nothing in
 * memory and the take has to be found again on the disk by its id. Free space is the one thing
 * that is simulated.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runFfmpeg } from '../media/startFfmpeg'
import { LocalMedia } from './localMedia'
import { headroomBytes, MediaStash } from './mediaStash'
import { RecordingTakes } from './recordingTakes'
import { storeIn, temporaryFolder } from './testing/temporary'

async function recorder(ffmpeg: string | null = 'ffmpeg') {
  const folder = await temporaryFolder()
  const media = new LocalMedia(folder, await storeIn(folder))
  // An object rather than a number, because every check reads freeBytes anew and a test can so
  // fill the disk in the middle of a take.
  const disk = { freeBytes: 10 * headroomBytes }
  const takes = () =>
    new RecordingTakes(
      media,
      () => ffmpeg,
      async () => disk.freeBytes,
    )
  return { folder, media, disk, takes }
}

/** Four seconds as a browser's recorder streams them: pieces of a second, and no table of contents. */
async function streamed(folder: string): Promise<Buffer> {
  const film = join(folder, 'streamed.mp4')
  const inputs = [{ generated: 'testsrc2=size=320x180:rate=30:duration=4' }]
  const pieces = ['-movflags', 'frag_keyframe+empty_moov+default_base_moof+skip_trailer']
  // At 30 pictures a second, -g 30 gives a key picture each second, and frag_keyframe starts a new
  // fragment there.
  const { log, isDone } = await runFfmpeg('ffmpeg', { inputs, output: ['-g', '30', ...pieces, film] })
  expect(isDone, log).toBe(true)
  return readFileSync(film)
}

const secondsOf = (path: string) =>
  Number(execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', path]))

test('a take whose page and shell died is finished by the next one, as an ordinary film', async () => {
  const { folder, media, takes } = await recorder()
  const bytes = await streamed(folder)
  // The path in front of the name must not lead out of the take's folder; relPath below shows the
  // bare name.
  const start = await takes().begin('../camera-recording.mp4')
  if (!start.ok) throw new Error(start.reason)
  const cut = Math.round(bytes.length * 0.9) // in the middle of the last second
  expect(await takes().add(start.takeId, bytes.subarray(0, 5000))).toBe(true)
  expect(await takes().add(start.takeId, bytes.subarray(5000, cut))).toBe(true)
  expect(await new MediaStash(media).list()).toEqual([]) // nobody takes it for a finished file

  const kept = await takes().finish(start.takeId, 'video')
  expect(kept).toMatchObject({ relPath: `${start.takeId}/camera-recording.mp4`, file: { id: start.takeId } })
  const path = media.pathForGrant(start.takeId) ?? ''
  // Nine tenths of four seconds are about 3.6, so three whole fragments must survive the cut.
  expect(secondsOf(path)).toBeGreaterThanOrEqual(3)
  // A moof box heads each fragment of a streamed MP4. Without one, the tidied copy has replaced
  // the stream.
  expect(readFileSync(path).includes('moof')).toBe(false)
  expect(await readdir(join(path, '..'))).toEqual(['camera-recording.mp4'])
  expect(await takes().finish(start.takeId, 'video')).toEqual(kept) // asked twice, it answers the same
})

// Both files lack a picture although video is wanted. About 60 ms is under firstPictureMs and
// counts as nothing; 2000 ms is over it, so the take stays and its kind becomes audio.
test.each([
  { seconds: 0.06, kept: null }, // stopped before the first picture came
  { seconds: 2, kept: { kind: 'audio' } }, // somebody spoke over a window that showed nothing
])('a film with $seconds s of sound and no picture is kept as $kept', async ({ seconds, kept }) => {
  const { folder, media, takes } = await recorder()
  const sound = join(folder, 'sound.mp4')
  const inputs = [{ generated: `sine=duration=${seconds}` }]
  await runFfmpeg('ffmpeg', { inputs, output: [sound] })
  const start = await takes().begin('screen-recording.mp4')
  if (!start.ok) throw new Error(start.reason)
  await takes().add(start.takeId, readFileSync(sound))
  const finished = await takes().finish(start.takeId, 'video')
  if (kept) expect(finished).toMatchObject(kept)
  else expect(finished).toBeNull()
  expect(existsSync(join(media.stashDir, start.takeId))).toBe(kept !== null)
})

test('a disk that fills up ends the take and keeps what was recorded', async () => {
  // Without FFmpeg, finish neither copies nor probes, and a take counts as nothing only at 0
  // bytes. Plain text can therefore pass for a recording here.
  const { media, disk, takes } = await recorder(null)
  const start = await takes().begin('voiceover-recording.m4a')
  if (!start.ok) throw new Error(start.reason)
  expect(await takes().add(start.takeId, Buffer.from('spoken'))).toBe(true)
  disk.freeBytes = 1000
  expect(await takes().add(start.takeId, Buffer.from('more'))).toBe(false)
  expect(await takes().begin('another.mp4')).toEqual({ ok: false, reason: 'disk-full', freeBytes: 1000 })
  await takes().finish(start.takeId, 'video')
  // The refused piece left no trace, since add checks the space before it opens the file.
  expect(readFileSync(media.pathForGrant(start.takeId) ?? '', 'utf8')).toBe('spoken')
})

test('nothing recorded leaves nothing behind, and only takes are touched', async () => {
  const { folder, media, takes } = await recorder()
  const start = await takes().begin('screen-recording.mp4')
  if (!start.ok) throw new Error(start.reason)
  expect(await takes().finish(start.takeId, 'video')).toBeNull()
  expect(existsSync(join(media.stashDir, start.takeId))).toBe(false)
  // Neither id has the form of a take's, so the folder is not even read and no path outside the
  // stash is built.
  expect(await takes().add('..', Buffer.from('x'))).toBe(false)
  expect(await takes().finish(`../${folder}`, 'video')).toBeNull()
})

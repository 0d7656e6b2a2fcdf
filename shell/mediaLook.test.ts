/*
 * Runs both answers on small files that FFmpeg generates on the spot, so an `ffmpeg` command must
 * be on the search path. A LocalMedia with nothing but pathForUrl takes the place of real grants
 * and maps a plain file name into the temporary folder.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runFfmpeg } from '../media/startFfmpeg'
import type { AppWindow } from '../platform/types'
import type { LocalMedia } from './localMedia'
import { mediaLookAnswers } from './mediaLook'
import { temporaryFolder } from './testing/temporary'

test('a film is described by its length and pictures, and what is none by nothing', async () => {
  const folder = await temporaryFolder()
  const film = join(folder, 'film.avi')
  const inputs = [{ generated: 'testsrc=size=64x48:duration=2' }]
  await runFfmpeg('ffmpeg', { inputs, output: ['-c:v', 'mpeg4', film] })
  const whole = join(folder, 'whole.mkv')
  await runFfmpeg('ffmpeg', { inputs, output: ['-c:v', 'mpeg4', whole] })
  // Half the bytes keep the header, which still tells the full length, but lose the later packets.
  const bytes = await readFile(whole)
  await writeFile(join(folder, 'half.mkv'), bytes.subarray(0, bytes.length / 2))
  await writeFile(join(folder, 'empty.mp4'), '')
  await writeFile(join(folder, 'noise.mp4'), 'noise'.repeat(999))
  const media = { pathForUrl: (url: string) => join(folder, url) } as LocalMedia
  const answers = mediaLookAnswers(media, () => 'ffmpeg')
  const look = (name: string) => answers['tovu:look-into-media']({} as AppWindow, name, 3)

  const [found, half, ...others] = await Promise.all(
    ['film.avi', 'half.mkv', 'empty.mp4', 'noise.mp4'].map(look),
  )
  // A precision of -2 allows 50 ms either way.
  expect(found?.durationMs).toBeCloseTo(2000, -2)
  // The test picture changes with time, so three different frames prove three different moments.
  expect(new Set(found?.frames).size).toBe(3)
  expect(found?.frames[0]).toMatch(/^data:image\/jpeg;base64,\/9j/)
  expect(half?.durationMs).toBeLessThan(1500) // its index speaks of 2000
  expect(others).toEqual([null, null])
})

test('the loudness of a stretch keeps to the time of the film', async () => {
  const folder = await temporaryFolder()
  // Silence for one second, then a tone at half of full scale, about 16384 in 16-bit samples.
  const sound = { generated: "aevalsrc='0.5*gt(t,1)*sin(2000*t)':duration=3" }
  const picture = { generated: 'color=size=64x48:duration=4' }
  // Half a second late, so the tone begins at 1.5 s of the film.
  const late = { file: join(folder, 'sound.wav'), options: ['-itsoffset', '0.5'] }
  await runFfmpeg('ffmpeg', { inputs: [sound], output: [late.file] })
  await runFfmpeg('ffmpeg', { inputs: [picture, late], output: [join(folder, 'screen.mkv')] })
  await runFfmpeg('ffmpeg', { inputs: [picture], output: [join(folder, 'mute.mkv')] })
  const media = { pathForUrl: (url: string) => join(folder, url) } as LocalMedia
  const listen = mediaLookAnswers(media, () => 'ffmpeg')['tovu:listen-to-media']

  const heard = (await listen({} as AppWindow, 'screen.mkv', 1000, 2000)) ?? []
  expect(heard).toHaveLength(200)
  // Listening starts at 1000 ms and the tone at 1500 ms, which is peak 50; two peaks on either
  // side are left out as tolerance.
  expect(Math.max(...heard.slice(0, 48))).toBeLessThan(500)
  expect(Math.min(...heard.slice(52))).toBeGreaterThan(14_000)
  const ending = await listen({} as AppWindow, 'screen.mkv', 3000, 2000)
  // The sound ends at 3.5 s, so only 500 ms of the stretch, some 50 peaks, exist.
  expect(ending?.length).toBeCloseTo(50, -1)
  // Without a sound stream FFmpeg has nothing to map and fails.
  expect(await listen({} as AppWindow, 'mute.mkv', 0, 2000)).toBeNull()
})

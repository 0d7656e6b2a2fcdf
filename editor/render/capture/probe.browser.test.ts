/*
 * Runs the media probes in a real browser on small files made for each case. The tests cover
 * length and size, colour matrix, transparency and movement. Two of them replace the browser's
 * ways of reading a picture from a film, to reach the paths taken when metadata is there but
 * pictures are not.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { commands } from 'vitest/browser'
import { compWith } from '../../model/testing/sampleComp'
import { makeFootage } from '../../preview/testing/stage'
import { probeOverlayDims, probeSourceSize } from '../prepare/probeSources'
import '../testing/compareStage'
import { letShellKnow } from '../testing/letShellKnow'
import { probeMediaMetadata } from './probeMediaMetadata'

vi.mock(import('../../services/mediaAddress'), async original => {
  const { playableUrl, ...others } = await original()
  // The test server has the files of this device.
  return { ...others, playableUrl: url => playableUrl(url.replace('tovu-local://dist', '/dist')) }
})

test('tells the length, size and colours of a film, and nothing of what is none', async () => {
  const film = await makeFootage({ seconds: 2 })
  expect(await probeMediaMetadata(film, 'video/mp4')).toEqual({ durationMs: 2000, width: 640, height: 360 })
  // The audio type makes the probe use an audio element, which has no width. Length is compared in
  // tenths of a second, so anything from 1950 to 2049 ms passes.
  const sound = await probeMediaMetadata(film, 'audio/mp4')
  expect([sound?.width, Math.round((sound?.durationMs ?? 0) / 100)]).toEqual([undefined, 20])
  expect(await probeMediaMetadata('data:video/mp4,nothing')).toBeNull()
  // Untagged films of standard definition are read in its colours.
  expect(await probeSourceSize(film, false)).toEqual({ w: 640, h: 360, durationMs: 2000, matrix: 'bt601' })
})

test.each(['libvpx', 'libvpx-vp9'])('a film of %s tells whether it has transparent parts', async codec => {
  // Codec and format are part of the name, so that each variant has its own file. Alternate
  // reference frames are off because libvpx can't encode transparency with them.
  const made = (format: string) =>
    commands.makeMedia(`alpha-${codec}-${format}.webm`, [
      ...['-f', 'lavfi', '-i', `color=red@0.5:s=64x64:r=30:d=1,format=${format}`],
      ...['-c:v', codec, '-auto-alt-ref', '0'],
    ])
  expect(await probeSourceSize(await made('yuva420p'), false)).toMatchObject({ w: 64, alpha: true })
  // For an opaque film the key is absent, not false.
  expect(await probeSourceSize(await made('yuv420p'), false)).not.toHaveProperty('alpha')
})

/** As on a busy computer, where a film says that it has its first picture before the page can read it. */
function readPicturesLate(afterMs: number) {
  // Time counts from this call, not from the first attempt. With Infinity, pictures are refused
  // until the test ends.
  const from = performance.now()
  // The originals are kept before the stubs go in, or the stubs would call themselves.
  const { VideoFrame: Picture, createImageBitmap: bitmapOf } = window
  const refuse = () => {
    if (performance.now() - from < afterMs)
      throw new DOMException('There is no picture yet.', 'InvalidStateError')
  }
  // An arrow function can't be called with new, so this is a plain one; the object it returns
  // takes the place of the new one.
  vi.stubGlobal('VideoFrame', function (video: HTMLVideoElement) {
    refuse()
    return new Picture(video)
  })
  // Being async, it refuses with a rejected promise, as the real function does.
  vi.stubGlobal('createImageBitmap', async (video: HTMLVideoElement) => {
    refuse()
    return bitmapOf(video)
  })
  onTestFinished(() => void vi.unstubAllGlobals())
}

test('a film whose first picture comes late still tells its colours', async () => {
  const film = await makeFootage({ seconds: 2 })
  readPicturesLate(1000)
  expect(await probeSourceSize(film, false)).toMatchObject({ w: 640, matrix: 'bt601' })
})

test('of a film that has only told its size, the export is asked whether it has transparent parts', async () => {
  // One slash is enough here: the path brings the second, which completes the prefix that the mock
  // looks for.
  const srcUrl = `tovu-local:/${await makeFootage({ seconds: 2 })}`
  letShellKnow({ width: 640, height: 360, alpha: true })
  readPicturesLate(Infinity)
  const { composition } = compWith([{ id: 'V1', startMs: 0, durationMs: 1000, srcUrl }])
  expect((await probeOverlayDims(composition)).V1).toMatchObject({ w: 640, alpha: true })
})

test('a picture tells whether it moves', async () => {
  // At 5 frames a second, one second gives 5 frames, while the 0.2 seconds used below give a
  // single one, which doesn't move.
  const made = (name: string, seconds: number, options: string[] = []) =>
    commands.makeMedia(name, ['-f', 'lavfi', '-i', `testsrc=s=64x64:r=5:d=${seconds}`, ...options])
  expect(await probeSourceSize(await made('moves.gif', 1), true)).toEqual({ w: 64, h: 64, animated: true })
  // The format is named because .png alone would make ffmpeg write plain pictures; 0 plays means
  // without end.
  const animation = await made('moves.png', 1, ['-f', 'apng', '-plays', '0'])
  expect(await probeSourceSize(animation, true)).toEqual({ w: 64, h: 64, animated: true })
  expect(await probeSourceSize(await made('rests.gif', 0.2), true)).toEqual({ w: 64, h: 64 })
  const unreadable = await probeSourceSize(await made('moves.webp', 1, ['-loop', '0']), true)
  expect(unreadable).toEqual({ w: 64, h: 64, still: expect.stringMatching(/^iVBOR/) })
})

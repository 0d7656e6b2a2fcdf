/*
 * Checks probing, thumbnails and the music library with real media that FFmpeg generates on the
 * spot, so the tests need ffmpeg on the PATH. Each test gets a cloud from testCloud, uploads bytes
 * as one person and reads the answers of the routes. Files with the content “x” stand where only
 * the name or category matters.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'

/**
 * The extension of the name tells FFmpeg which container to write. A failing FFmpeg makes
 * execFileSync throw, which fails the test.
 */
function made(name: string, ...options: string[]): Uint8Array<ArrayBuffer> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-media-'))
  const path = join(folder, name)
  execFileSync('ffmpeg', ['-v', 'error', ...options, path])
  const bytes = new Uint8Array(readFileSync(path))
  rmSync(folder, { recursive: true })
  return bytes
}

const tone = (seconds: number) => ['-f', 'lavfi', '-i', `sine=d=${seconds}`]

test('a video is measured and pictured by FFmpeg; a text that calls itself one is refused', async () => {
  const { send, upload } = await (await testCloud()).person('ann')
  const video = made('v.mp4', '-f', 'lavfi', '-i', 'testsrc=s=320x180:r=25:d=2', ...tone(2), '-shortest')
  const file = await upload('v.mp4', video)
  // Keys that are undefined pass toEqual, but any further key with a value would fail it.
  expect((await send('GET', `~/video-editor/probe/${file.id}`)).body.data).toEqual({
    width: 320,
    height: 180,
    fps: 25,
    durationMs: 2000,
    hasAudio: true,
  })
  // The frame comes from one second into the film, which lasts two. At 320 pixels it is narrower
  // than the limit of 480 and isn't enlarged.
  const picture = await send('GET', file.thumbnailPath)
  expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/jpeg'])
  // Named like a video, this is a playlist that points to a local file. The probe must refuse it
  // rather than describe what it points to.
  const playlist = await upload('p.mp4', '#EXTM3U\n#EXTINF:1,\nfile:///etc/hostname\n')
  expect((await send('GET', `~/video-editor/probe/${playlist.id}`)).status).toBe(422)
})

test('of a film that browsers can’t open, the colours and the end are told too', async () => {
  const { send, upload } = await (await testCloud()).person('ann')
  // Half-transparent red in a pixel format with an alpha plane, which ProRes 4444 can keep.
  const look = ['-f', 'lavfi', '-i', 'color=red@0.5:s=64x48:d=1,format=yuva444p10le']
  const transparent = await upload('a.mov', made('a.mov', ...look, '-c:v', 'prores_ks', '-profile:v', '4444'))
  // Written as a live stream, the file states no duration, so the end has to be found from its
  // last packet.
  const recorded = await upload('b.webm', made('b.webm', ...tone(3), '-c:a', 'libopus', '-live', '1'))
  const probe = async (id: string) => (await send('GET', `~/video-editor/probe/${id}`)).body.data
  expect(await probe(transparent.id)).toMatchObject({ width: 64, alpha: true })
  // A precision of -2 allows a difference of less than 50 ms.
  expect((await probe(recorded.id)).durationMs).toBeCloseTo(3000, -2)
})

test('the music library is the workspace’s own audio, searched and paged', async () => {
  const { send, upload } = await (await testCloud()).person('ann')
  const song = await upload('Sunny Day.mp3', made('s.mp3', ...tone(1), '-metadata', 'artist=Ann'))
  await upload('Rain.wav', made('r.wav', ...tone(1)))
  await upload('narration.mp3', 'x', { category: 'voice' })
  await upload('film.mp4', 'x')
  const ask = async (query: string) => (await send('GET', `~/content/music-tracks?v=2${query}`)).body.data
  const names = ({ tracks }: { tracks: { name: string }[] }) => tracks.map(track => track.name)
  const first = await ask('&limit=1')
  // Rain was uploaded later but sorts first by name. The voice recording and the film must not
  // turn up on either page.
  expect(names(first)).toEqual(['Rain'])
  const second = await ask(`&limit=1&cursor=${first.nextCursor}`)
  expect(second.tracks[0]).toMatchObject({
    trackId: song.id,
    name: 'Sunny Day',
    artist: 'Ann',
    license: null,
  })
  expect(second.tracks[0].durationSeconds).toBeCloseTo(1, 0)
  expect(second.nextCursor).toBeNull()
  expect(names(await ask('&q=sunny'))).toEqual(['Sunny Day'])
  expect(names(await ask('&mood=calm'))).toEqual([])
})

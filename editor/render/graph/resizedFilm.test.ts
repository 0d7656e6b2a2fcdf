/*
 * Builds a film whose picture size changes halfway, places it in a composition whole and again
 * from its second half, and checks size, colour and timing in the frames.
 */
import { expect, test } from 'vitest'
import { madeFootage, renderedFrames } from '../testing/runPlan'
import { planOf, sampleComposition } from '../testing/sampleRender'

/** A second of red 320×180 and a second of lime 200×180, as a recorder writes a window that changes its size. */
function resizedFilm(): string {
  // Without B-frames the raw stream is stored in the order it is shown, so joining the pieces
  // keeps their frames in sequence.
  const pieces = ['red:s=320x180', 'lime:s=200x180'].map(look =>
    madeFootage(`${look.slice(0, 3)}-of-resized.h264`, [
      ...['-f', 'lavfi', '-i', `color=${look}:r=30:d=1`, '-vf', 'scale=out_color_matrix=bt709:out_range=tv'],
      ...['-c:v', 'libx264', '-bf', '0'],
    ]),
  )
  const both = `concat:${pieces.join('|')}`
  // Raw H.264 carries no times, so the rate is given again; `avc3` allows parameter sets within
  // the stream, where the second size is announced.
  return madeFootage('resized.mp4', ['-r', '30', '-i', both, '-c', 'copy', '-tag:v', 'avc3'])
}

test('a recorded window that changes its size goes on whole, and in time, among other clips', async () => {
  const film = { srcUrl: resizedFilm(), srcDurationMs: 2000 }
  const composition = sampleComposition([
    { id: 'M0', startMs: 0, durationMs: 500 },
    { id: 'M1', startMs: 500, durationMs: 2000, ...film },
    { id: 'M2', startMs: 2500, durationMs: 500, inMs: 1500, ...film },
  ])
  const facts = { w: 320, h: 180 }
  const frames = await renderedFrames(planOf(composition, { sourceDims: { M1: facts, M2: facts } }))
  const lookOf = (frame: number) =>
    [0.05, 0.5].map(x => {
      const [red = 0, green = 0] = frames[frame]?.rgbAt(x, 0.5) ?? []
      return red > 200 ? 'red' : green > 200 ? 'lime' : 'black'
    })
  expect(frames).toHaveLength(90)
  // The narrower picture is centred, so 0.05 falls in its black bar.
  expect([15, 44, 45, 74, 75, 89].map(lookOf)).toEqual([
    ['red', 'red'],
    ['red', 'red'],
    ['black', 'lime'],
    ['black', 'lime'],
    ['black', 'lime'],
    ['black', 'lime'],
  ])
})

/*
 * Grabs frames from generated footage whose pictures carry their own frame number, so that a
 * grabbed picture can be read back as an index. At 25 frames a second a frame lasts 40 ms, which
 * is what the expected numbers rest on. Colour statistics are checked on the same clips, because
 * they too must map clip time to source time.
 */
import { expect, test } from 'vitest'
import { clipOf, compWith } from '../../model/testing/sampleComp'
import { frameStats } from '../../panels/colour/pictureStats'
import { frameNumber, imageDataOf, makeFootage } from '../../preview/testing/stage'
import { grabSeedFrame } from './seedFrame'

function filmClip(srcUrl: string) {
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 2000, srcUrl, mimeType: 'video/mp4' }])
  return clipOf(comp, 'M1')
}

async function numberOf(picture: Blob | null): Promise<number | null> {
  return picture && frameNumber(imageDataOf(await createImageBitmap(picture), 640, 360))
}

test('the edge frames of a film can be had, and none of what is no film', async () => {
  const clip = filmClip(await makeFootage({ seconds: 2, fps: 25 }))
  expect(await numberOf(await grabSeedFrame(clip, 'right'))).toBe(0)
  // The grab aims 50 ms before the end: 2000 - 50 = 1950 ms, and 1950 / 40 = 48.75 falls in frame
  // 48.
  expect(await numberOf(await grabSeedFrame(clip, 'left'))).toBe(48)
  // The trim shifts both edges: 400 / 40 is frame 10, and 400 + 1000 - 50 = 1350 ms falls in frame
  // 33.
  const trimmed = { ...clip, inMs: 400, durationMs: 1000 }
  expect(await numberOf(await grabSeedFrame(trimmed, 'right'))).toBe(10)
  expect(await numberOf(await grabSeedFrame(trimmed, 'left'))).toBe(33)
  const colours = await frameStats(clip, 1200)
  expect(colours).not.toBeNull()
  expect(await frameStats(clip, 600)).not.toEqual(colours)
  // At double speed 600 ms into the clip is 1200 ms into the source, the moment `colours` was
  // taken from.
  expect(await frameStats({ ...clip, durationMs: 1000, speed: 2 }, 600)).toEqual(colours)

  const broken = filmClip('data:video/mp4,nothing')
  expect(await grabSeedFrame(broken, 'left')).toBeNull()
  expect(await frameStats(broken, 1000)).toBeNull()
})

test('a photo or a drawing is had as a whole', async () => {
  const size = 'width="800" height="600"'
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><rect ${size} fill="red"/></svg>`
  const clip = filmClip(URL.createObjectURL(new Blob([drawing], { type: 'image/svg+xml' })))
  const photo = await grabSeedFrame({ ...clip, mimeType: 'image/svg+xml' }, 'left')
  // The PNG made from the drawing becomes the source of the next grab, so one pass covers both
  // kinds of picture. If the first grab gave null, the empty blob makes the later checks fail.
  const photoClip = { ...clip, srcUrl: URL.createObjectURL(photo ?? new Blob()), mimeType: 'image/png' }
  const again = await grabSeedFrame(photoClip, 'right')
  expect(await createImageBitmap(again ?? new Blob())).toMatchObject({ width: 800, height: 600 })
  expect(await frameStats(photoClip, 0)).toMatchObject({ rMean: 1, gMean: 0, bMean: 0 })
})

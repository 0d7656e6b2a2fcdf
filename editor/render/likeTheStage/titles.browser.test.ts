/*
 * Puts one title on a black frame and reads it back as three pictures: the stage itself, a capture
 * of it, and the text patch as an export would lay it over the film. Each test then measures how
 * far to the right the bright pixels reach, or how bright one spot is, and expects the same of all
 * three. The stage stays open after the pictures are taken, since the tests still read the DOM of
 * its letters, and it is closed after each test.
 */
import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ClipText } from '../../model/types'
import { colorAt, imageDataOf, openStage, type TestStage } from '../../preview/testing/stage'
import { captureStage } from '../capture/captureStage'
import { drawTextPatch } from '../pictures/drawTextPatch'
import { textPatchSpecs } from '../pictures/textPatchSpecs'

const SIZE = { width: 640, height: 360 }

let open: TestStage | null = null
afterEach(() => open?.close())

/** One title in the middle of a black frame: on the stage, in a capture and in an export. */
async function picturesOf(text: Partial<ClipText>): Promise<Record<string, ImageData>> {
  open = await openStage(
    comp => {
      const clip = comp.addTextClip('title', 0, comp.addTrack('text')?.id)
      if (clip) comp.updateText(clip.id, { fontSizePct: 60, xPct: 50, yPct: 50, ...text })
      Object.assign(comp.composition, SIZE)
    },
    { playerMode: true },
  )
  await page.viewport(1200, 700) // a larger page would be photographed smaller than it is
  await open.show(500)
  const capture = captureStage(open.stage, { width: 2 * SIZE.width, height: 2 * SIZE.height })
  // Looked up again in the composition, because the patch has to be made from the clip as it is
  // after the update above.
  const clip = open.comp.composition.clips.find(({ text: title }) => title)
  const [spec] = clip ? textPatchSpecs(clip, SIZE.width, SIZE.height) : []
  const patch = spec && drawTextPatch(spec, SIZE.width / 2, SIZE.height / 2, 1)
  if (!capture || !patch) throw new Error('nothing drawn')

  const exported = new OffscreenCanvas(SIZE.width, SIZE.height)
  const context = exported.getContext('2d')
  // A new canvas is transparent. Black, the default fill, gives the patch the same ground as the
  // stage has.
  context?.fillRect(0, 0, SIZE.width, SIZE.height)
  const png = await fetch(`data:image/png;base64,${patch.data}`)
  context?.drawImage(await createImageBitmap(await png.blob()), patch.x, patch.y)
  return {
    stage: await open.picture(),
    capture: imageDataOf(capture, SIZE.width, SIZE.height),
    export: imageDataOf(exported, SIZE.width, SIZE.height),
  }
}

function lastBrightColumn({ data, width }: ImageData): number {
  let last = 0
  for (let at = 0; at < data.length; at += 4) {
    // Four bytes make a pixel, and only red is read, which is enough for white and for red letters
    // on black. In a picture 640 wide, byte 2568 is pixel 642 and so column 2 of the second row.
    if ((data[at] ?? 0) > 128) last = Math.max(last, (at / 4) % width)
  }
  return last
}

const white = { type: 'linear' as const, angleDeg: 90, stops: [{ offset: 0, color: '#fff' }] }

test.each([
  { name: 'in one colour', fill: { color: '#fff' } },
  { name: 'with a gradient', fill: { gradient: white } },
])('slanted letters $name are whole where they leave their line', async ({ fill }) => {
  const pictures = await picturesOf({ content: 'T', italic: true, fontFamily: 'inter', ...fill })
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (!context || !open) throw new Error('no canvas')
  const ink = open.stage.querySelector('.epv-ink')
  const { fontStyle, fontWeight, fontSize, fontFamily } = getComputedStyle(ink ?? open.stage)
  context.font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`
  const { width, actualBoundingBoxRight } = context.measureText('T')
  // Makes sure that the slant really leaves the line. Without these 8 pixels, a letter cut off at
  // its line's end could still pass the tolerance of 4 below.
  expect(actualBoundingBoxRight).toBeGreaterThan(width + 8)

  // The line is centred and the reach is measured from its left end. With a width of 100 and a
  // reach of 120, the ink ends at 320 - 50 + 120 = 390.
  const end = SIZE.width / 2 - width / 2 + actualBoundingBoxRight
  for (const [where, picture] of Object.entries(pictures)) {
    expect(Math.abs(lastBrightColumn(picture) - end), where).toBeLessThan(4)
  }
})

test('a line that is wider than the frame breaks at the same words on the stage and in an export', async () => {
  const content = 'Slow mornings taste better outside\nStored breaks stay'
  const pictures = await picturesOf({ content, fontSizePct: 14, color: '#fff', align: 'left' })
  const written = open?.stage.querySelector('.epv-ink')?.textContent ?? ''
  expect(written.split('\n')).toEqual(['Slow mornings taste', 'better outside', 'Stored breaks stay'])
  const ends = Object.values(pictures).map(lastBrightColumn)
  expect(Math.max(...ends) - Math.min(...ends)).toBeLessThan(4)
  // Letters cut off by the frame's edge would light its last columns.
  expect(Math.max(...ends)).toBeLessThan(SIZE.width - 2)
})

test('the glow of a title with a label lies around the label, not around the letters on it', async () => {
  const outerGlow = { color: '#fff', opacity: 1, sizePct: 8, spreadPct: 1 }
  const pictures = await picturesOf({
    content: 'I',
    color: '#f00',
    background: '#000',
    effects: { outerGlow },
  })
  for (const [where, picture] of Object.entries(pictures)) {
    expect(lastBrightColumn(picture), where).toBeGreaterThan(SIZE.width / 2 + 130) // the glow itself
    // This is 60 pixels right of the middle, as a part of the width: 0.59375. The spot is on the
    // black label, where a glow around the letter itself would show.
    const besideLetter = 0.5 + 60 / SIZE.width
    expect(Math.max(...colorAt(picture, besideLetter, 0.5)), where).toBeLessThan(20)
  }
})

/*
 * Makes PNG pictures in a real browser, runs them through coverFromFile and decodes the result to
 * check its type and size.
 */
import { expect, test } from 'vitest'
import { coverFromFile } from './coverUpload'

// 4000 wide shrinks by 0.32, so 3000 becomes 960. For 3000 × 1 the height rounds to 0 and is
// raised to 2.
test.each([
  { from: [4000, 3000], to: [1280, 960] },
  { from: [200, 100], to: [200, 100] },
  { from: [3000, 1], to: [1280, 2] },
])('a cover of $from becomes $to', async ({ from: [width = 0, height = 0], to }) => {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')?.fillRect(0, 0, 1, 1)
  const { dataBase64, mimeType } = await coverFromFile(await canvas.convertToBlob({ type: 'image/png' }))
  const answer = await fetch(`data:${mimeType};base64,${dataBase64}`)
  const cover = await createImageBitmap(await answer.blob())
  expect([mimeType, cover.width, cover.height]).toEqual(['image/jpeg', ...to])
})

test('what is no picture is refused', async () => {
  await expect(coverFromFile(new Blob(['text'], { type: 'image/png' }))).rejects.toThrow()
})

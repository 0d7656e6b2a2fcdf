/*
 * Draws photos, orders copies of them and judges what comes back by size, colour and address.
 * `photo` paints parts that can be told apart, `heldUpright` adds a turn, and `copied` follows one
 * file through `photoCopy` until its pixels can be read. The addresses and copies live in the
 * module, not in a test, so they are released after each one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { photoCopy, releasePhotoCopies } from './photoCopies'

afterEach(releasePhotoCopies)

/** 800 × 400 pixels, if not smaller: red, blue from the middle on, and nothing in the lower half. */
async function photo(type: string, width = 800): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, width / 2)
  const context = canvas.getContext('2d')
  for (const [i, color] of ['red', 'blue'].entries()) {
    if (context) context.fillStyle = color
    context?.fillRect((width / 2) * i, 0, width / 2, width / 4)
  }
  return canvas.convertToBlob({ type })
}

/** What a phone writes that was held upright: the picture lies on its side, with a note of how to turn it. */
async function heldUpright(jpeg: Blob): Promise<Blob> {
  const letters = (text: string) => [...text].map(letter => letter.charCodeAt(0))
  const orientation = [...[0x01, 0x12], ...[0, 3], ...[0, 0, 0, 1], ...[0, 6, 0, 0]]
  const note = [...letters('Exif\0\0MM\0*\0\0\0\b'), ...[0, 1], ...orientation, ...[0, 0, 0, 0]]
  // The length of a JPEG segment counts its own two bytes, hence the 2. The head brings the two
  // bytes that open a JPEG, so the file's own are cut off below.
  const head = new Uint8Array([0xff, 0xd8, 0xff, 0xe1, 0, note.length + 2, ...note])
  return new Blob([head, (await jpeg.arrayBuffer()).slice(2)], { type: jpeg.type })
}

async function copied(file: Blob) {
  const original = URL.createObjectURL(file)
  const address = photoCopy(original, 100)
  await vi.waitFor(() => expect(address.value).not.toBeNull())
  const picture = await createImageBitmap(await (await fetch(address.value ?? '')).blob())
  const { width, height } = picture
  const context = new OffscreenCanvas(width, height).getContext('2d')
  context?.drawImage(picture, 0, 0)
  // Takes fractions of the width and height, not pixels. Each channel is rounded to 0 or 1, so
  // what JPEG loses in colour doesn't matter.
  const colorAt = (x: number, y: number) =>
    [...(context?.getImageData(x * width, y * height, 1, 1).data ?? [])].map(level => Math.round(level / 255))
  return { isOriginal: address.value === original, width, height, colorAt }
}

test('a large photo gets a small copy, upright and as transparent as it is', async () => {
  const [red, blue, black, nothing] = [
    [1, 0, 0, 1],
    [0, 0, 1, 1],
    [0, 0, 0, 1],
    [0, 0, 0, 0],
  ]
  // 800 × 400 turned upright is 400 × 800, so the copy is 50 × 100. The painted half comes to lie
  // on the right, with red above blue; JPEG has no transparency, so the empty half is black.
  const upright = await copied(await heldUpright(await photo('image/jpeg')))
  expect([upright.width, upright.height]).toEqual([50, 100])
  expect([upright.colorAt(0.8, 0.2), upright.colorAt(0.8, 0.8), upright.colorAt(0.2, 0.5)]).toEqual([
    red,
    blue,
    black,
  ])

  const cutOut = await copied(await photo('image/png'))
  expect([cutOut.width, cutOut.height]).toEqual([100, 50])
  expect([cutOut.colorAt(0.2, 0.2), cutOut.colorAt(0.8, 0.2), cutOut.colorAt(0.5, 0.8)]).toEqual([
    red,
    blue,
    nothing,
  ])
})

test('what needs no copy, or can have none, keeps its own address', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="400"/>'
  const url = URL.createObjectURL(new Blob([drawing], { type: 'image/svg+xml' }))
  const small = URL.createObjectURL(await photo('image/png'))
  // The drawing can't be decoded by the worker. 800 pixels are within 1.25 × 700 = 875, so the
  // second needs no copy. The third is no picture and measures 0 × 0.
  const addresses = [photoCopy(url, 100), photoCopy(small, 700), photoCopy('data:,nothing', 100)]
  await vi.waitFor(() => expect(addresses.map(({ value }) => value)).toEqual([url, small, 'data:,nothing']))
})

test('a small photo does not wait for large ones, and what nobody shows any more is not copied', async () => {
  const [large, small] = await Promise.all([photo('image/png'), photo('image/png', 80)])
  const order = (file: Blob) => photoCopy(URL.createObjectURL(file), 100)
  const left = [order(large), order(large)]
  // Only a synchronous watcher sees the large ones as they are at the very moment the small one is
  // known.
  await new Promise(found => watch(order(small), found, { flush: 'sync' }))
  expect(left.map(({ value }) => value)).toEqual([null, null])

  releasePhotoCopies()
  const makeAddress = vi.spyOn(URL, 'createObjectURL')
  const next = order(large)
  // Orders from before the release still get an address, but their own, so they add no call to the
  // count.
  await vi.waitFor(() => expect([...left, next].map(({ value }) => value)).not.toContain(null))
  expect(makeAddress.mock.calls).toHaveLength(2) // the photo's own and its copy's
})

/*
 * Lays single bad fields over a sound request and expects the message that each must cause. A
 * second test sends values that are odd but usable and expects them to come out repaired,
 * differently for a render and for a frame.
 */
import { expect, test } from 'vitest'
import { checkedFrame, checkedRender } from './animationRequest'

const sound = {
  clipId: 'clip-1',
  document: '<p>',
  width: 640,
  height: 360,
  fps: 30,
  durationMs: 1000,
  assets: [],
}
const asset = { token: 'logo', url: 'tovu-local://a1-b2' }

// The 'é' takes two bytes in UTF-8, so 1,048,577 of them make 2,097,154 bytes, two over the limit,
// though the string's length is only half of that.
test.each([
  [{ width: 4097 }, 'width out of range'],
  [{ fps: 'many' }, 'fps out of range'],
  [{ durationMs: 99 }, 'durationMs out of range'],
  [{ document: '  ' }, 'document is required'],
  [{ document: 'é'.repeat(1024 * 1024 + 1) }, 'document too large'],
  [{ assets: Array(25).fill(asset) }, 'too many assets'],
  [{ assets: [{ ...asset, token: 'Logo' }] }, 'bad asset token Logo'],
  [{ assets: [{ ...asset, url: 'file:///etc/passwd' }] }, 'asset logo has an unsupported URL'],
  [{ assets: [{ ...asset, url: 'tovu-local://../x' }] }, 'asset logo has an unsupported URL'],
])('%o is refused', (fields, message) => {
  expect(() => checkedRender({ ...sound, ...fields })).toThrow(message)
})

test('sizes become what the encoder takes, and a clip id what a file may be called', () => {
  // For a render, 17 / 2 = 8.5 and 17.4 / 2 = 8.7 both round to 9, which gives 18; a frame is only
  // rounded to whole pixels, so both give 17.
  const odd = { ...sound, width: 17, height: 17.4, clipId: '../a b', assets: 'none' }
  expect(checkedRender(odd)).toMatchObject({ width: 18, height: 18, clipId: 'ab', assets: [] })
  expect(checkedFrame({ ...odd, atMs: 5 })).toMatchObject({ width: 17, height: 17, atMs: 5 })
})

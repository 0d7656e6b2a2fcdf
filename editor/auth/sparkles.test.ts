/*
 * Pins the numbers drawn from the fixed seeds, so a change to a seed, the generator or the order
 * of the draws fails here.
 */
import { expect, test } from 'vitest'
import { sparklesOf } from './sparkles'

test('every showing of a layer has the same sparkles', () => {
  const back = sparklesOf('back')
  expect(back).toHaveLength(18)
  expect(back[0]).toMatchObject({
    left: expect.closeTo(82.427, 3),
    top: expect.closeTo(65.616, 3),
    size: expect.closeTo(1.2797, 3),
    opacity: expect.closeTo(0.35904, 4),
    blur: expect.closeTo(1.2247, 3),
    periodS: expect.closeTo(5.6502, 3),
    delayS: expect.closeTo(2.3616, 3),
    driftX: expect.closeTo(-9.8653, 3),
    driftY: expect.closeTo(3.323, 3),
  })
  const front = sparklesOf('front')
  expect(front).toHaveLength(6)
  expect(front[0]).toMatchObject({ left: expect.closeTo(93.876, 3), blur: 0, isCross: false })
  expect(front[1]?.isCross).toBe(true)
  // A second call starts from the seed again and carries nothing over from the first.
  expect(sparklesOf('front')).toEqual(front)
})

/*
 * Checks that sizes built from a ratio and a resolution are even and lead back to that resolution.
 */
import { expect, test } from 'vitest'
import { currentAspect, currentTier, sizeOfAspect, sizeOfTier } from './stageSizes'

test.each([
  ['16:9', 480, 852, 480],
  ['9:16', 720, 720, 1280],
  ['21:9', 480, 1138, 480],
  ['21:9', 720, 1706, 720],
  ['4:5', 2160, 2160, 2700],
] as const)('%s at %i', (aspect, tier, width, height) => {
  expect(sizeOfAspect(aspect, tier)).toEqual({ width, height })
  expect(currentTier({ width, height })).toBe(tier)
})

test('another resolution keeps the ratio', () => {
  // 720 × 2560 / 1080 is 1706.67, which rounds to the odd 1707 and drops to 1706.
  expect(sizeOfTier({ width: 2560, height: 1080 }, 720)).toEqual({ width: 1706, height: 720 })
  expect(sizeOfTier({ width: 1080, height: 1920 }, 720)).toEqual({ width: 720, height: 1280 })
})

test('a size of no preset is named by the nearest', () => {
  expect(currentAspect({ width: 1000, height: 1000 })).toBe('1:1')
  // 900 is 180 away from both 720 and 1080.
  expect(currentTier({ width: 900, height: 900 })).toBe(720)
})

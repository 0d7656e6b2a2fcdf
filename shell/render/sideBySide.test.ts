/*
 * Checks that lanesFor obeys the tightest of parts, cores and memory, yet leaves a weak machine
 * one lane.
 */
import { expect, test } from 'vitest'
import { lanesFor } from './sideBySide'

test.each([
  { parts: 16, height: 1080, cores: 8, memoryGiB: 32, lanes: 4 },
  { parts: 2, height: 1080, cores: 8, memoryGiB: 32, lanes: 2 },
  { parts: 16, height: 1080, cores: 16, memoryGiB: 16, lanes: 2 },
  { parts: 16, height: 2160, cores: 16, memoryGiB: 32, lanes: 1 },
  { parts: 16, height: 1080, cores: 1, memoryGiB: 2, lanes: 1 },
])('$parts parts of $height lines, $cores cores, $memoryGiB GiB: $lanes at once', machine => {
  const { parts, height, cores, memoryGiB, lanes } = machine
  // The width follows from 16:9: 1080 × 1080 × 16 / 9 equals 1920 × 1080.
  expect(lanesFor(parts, (height * height * 16) / 9, cores, memoryGiB * 2 ** 30)).toBe(lanes)
})

/*
 * Feeds Pace made-up clock times, so nothing really waits: 500 of 1000 done, with 4500 ms counted,
 * leaves roughly 4500 ms.
 */
import { expect, test } from 'vitest'
import { Pace } from './pace'

test('the time left follows the work, not the wait before its first piece', () => {
  const pace = new Pace(1000)
  for (let ms = 0; ms <= 8000; ms += 500) expect(pace.advanceTo(0, ms)).toBeUndefined()
  let left: number | undefined
  for (let step = 1; step <= 10; step++) left = pace.advanceTo(step * 50, 8000 + step * 500)
  expect(left).toBeGreaterThan(4000)
  expect(left).toBeLessThan(6000)
})

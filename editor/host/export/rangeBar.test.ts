/*
 * Checks the arithmetic of the range with plain numbers and no page: snapping, the shortest span
 * and the limits of the video.
 */
import { expect, test } from 'vitest'
import { movedRange, seekWithin, snapRange, withEnd, withStart } from './rangeBar'

const range = (fromMs: number, toMs: number) => ({ fromMs, toMs })

// 1049 snaps to 1000 and 5050 to 5100. An end of 12,360 would snap to 12,400, but the duration
// holds it back.
test.each([
  { dragged: 'the end beyond a snap', asked: range(0, 12_360), of: 12_360, gives: range(0, 12_360) },
  { dragged: 'inside', asked: range(1049, 5050), of: 12_000, gives: range(1000, 5100) },
  {
    dragged: 'the start past the end',
    asked: withStart(range(0, 5000), 9000),
    of: 12_000,
    gives: range(4500, 5000),
  },
  {
    dragged: 'the end past the start',
    asked: withEnd(range(5000, 9000), 0),
    of: 12_000,
    gives: range(5000, 5500),
  },
  {
    dragged: 'all beyond the end',
    asked: movedRange(range(2000, 6000), 60_000, 12_000),
    of: 12_000,
    gives: range(8000, 12_000),
  },
  {
    dragged: 'all beyond the start',
    asked: movedRange(range(2000, 6000), -60_000, 12_000),
    of: 12_000,
    gives: range(0, 4000),
  },
])('$dragged', ({ asked, of, gives }) => {
  expect(snapRange(asked, of)).toEqual(gives)
})

test('the preview is never sent out of the range', () => {
  // 9000 lies past the end, so it lands 40 ms before 5000.
  expect([0, 3000, 9000].map(atMs => seekWithin(range(1000, 5000), atMs))).toEqual([1000, 3000, 4960])
})

/*
 * Checks how the bar is held within reach of the window and how a stored place is read back, with
 * one bar and one viewport shared by the cases.
 */
import { expect, test } from 'vitest'
import { clampBarPosition, restoreBarPosition } from './barPosition'

const bar = { width: 320, height: 48 }
const viewport = { width: 1280, height: 720 }

// For x the limits are 72 - 320 = -248 and 1280 - 72 = 1208; for y they are 0 and 720 - 48 = 672.
test.each([
  { name: 'inside', at: { x: 100.4, y: 200.6 }, becomes: { x: 100, y: 201 } },
  { name: 'beyond the left top', at: { x: -900, y: -50 }, becomes: { x: -248, y: 0 } },
  { name: 'beyond the right bottom', at: { x: 5000, y: 5000 }, becomes: { x: 1208, y: 672 } },
])('a bar pushed $name stays in reach', ({ at, becomes }) => {
  expect(clampBarPosition(at, bar, viewport)).toEqual(becomes)
})

test('in a window lower than itself the bar begins at the top', () => {
  expect(clampBarPosition({ x: 0, y: 30 }, bar, { width: 200, height: 30 })).toEqual({ x: 0, y: 0 })
})

// Unusable text falls back to x (1280 - 320) / 2 = 480 and y 720 - 48 - 48 = 624.
test.each([null, '', '{', '[]', '"text"', '{"x":1}', '{"x":1,"y":null}'])(
  'with %j stored, the bar is in the middle near the bottom',
  stored => expect(restoreBarPosition(stored, bar, viewport)).toEqual({ x: 480, y: 624 }),
)

test('a place from a larger window comes back within this one', () => {
  expect(restoreBarPosition('{"x":1900,"y":1000}', bar, viewport)).toEqual({ x: 1208, y: 672 })
})

/*
 * Checks the layout arithmetic of sheets, audio strips and aspect guides on plain numbers, without
 * drawing anything.
 */
import { expect, test } from 'vitest'
import { aspectRect } from './aspectOverlays'
import { packLanes, rulerStepMs } from './audioStrip'
import { defaultSheetColumns } from './contactSheet'

test('a sheet is about as wide as it is high', () => {
  expect([0, 1, 12, 37].map(defaultSheetColumns)).toEqual([1, 1, 4, 6])
})

test('overlapping sounds get rows of their own, and the last row takes what is left', () => {
  const clip = (startMs: number, endMs: number) => ({ startMs, endMs })
  // A sound that starts at 9 may follow one that ends at 9. The one at 3 overlaps all three rows
  // and still joins the last.
  const lanes = packLanes([clip(0, 9), clip(1, 9), clip(2, 9), clip(3, 4), clip(9, 12)])
  expect(lanes.map(lane => lane.map(({ startMs }) => startMs))).toEqual([[0, 9], [1], [2, 3]])
})

test('marks of the ruler stand far enough apart to be read', () => {
  expect([rulerStepMs(60_000, 600), rulerStepMs(1000, 600), rulerStepMs(9e9, 600)]).toEqual([
    10_000, 500, 600_000,
  ])
})

test('a guide shows the largest part of the frame in its ratio', () => {
  // The full height gives a width of 1080 * 9 / 16 = 607.5, and half of the remaining 1312.5 lies
  // on each side.
  expect(aspectRect(1920, 1080, 9 / 16)).toEqual({ x: 656.25, y: 0, w: 607.5, h: 1080 })
  expect([aspectRect(1920, 1080, 16 / 9), aspectRect(0, 1080, 1)]).toEqual([null, null])
})

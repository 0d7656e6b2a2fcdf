/*
 * Checks the arithmetic of source positions and the decisions of the drift watch on plain numbers,
 * with no media element involved.
 */
import { expect, test } from 'vitest'
import type { EditorClip } from '../../model/types'
import { sourceSeconds } from './clipPosition'
import { createDriftWatch } from './driftWatch'

test('around its clip a source runs on at the speed it has there', () => {
  const clip = { inMs: 1000, durationMs: 2000, speed: 2 } as EditorClip
  const at = (clipMs: number, values: Partial<EditorClip> = {}) =>
    sourceSeconds({ ...clip, ...values }, clipMs, 'as played')
  // At speed 2, 250 ms before the start is 500 ms of source before the in-point: 1000 - 500 gives
  // 0.5 s. Reversed, the same moment lies past the far end: 1000 + 4000 + 500 gives 5.5 s.
  expect([-250, 0, 500, 2000, 2250].map(ms => at(ms))).toEqual([0.5, 1, 2, 5, 5.5])
  expect([-250, 0, 500, 2000].map(ms => at(ms, { reversed: true }))).toEqual([5.5, 5, 4, 1])
  expect(sourceSeconds({ ...clip, reversed: true }, 500, 'forwards')).toBe(2)
})

/**
 * The clock moves on by a sixtieth of a second per call, since a later seek depends on elapsed
 * time as well as on the number of readings.
 */
function watchFrames() {
  const drift = createDriftWatch()
  let nowMs = 0
  return (behindS: number, options: { clipId?: string; jumped?: boolean } = {}) => {
    nowMs += 1000 / 60
    const { clipId = 'a', jumped = false } = options
    return drift.correct('key', clipId, behindS, { nowMs, jumped, unseen: false })
  }
}

test('a new clip and a jump align an element that is more than 50 ms off', () => {
  const frame = watchFrames()
  expect(frame(0.06).seek).toBe(true)
  expect(frame(0.06).seek).toBe(false)
  expect(frame(0.06, { jumped: true }).seek).toBe(true)
  expect(frame(0.04, { jumped: true }).seek).toBe(false)
  expect(frame(-0.06, { clipId: 'b' }).seek).toBe(true)
})

test('a steady lag is made up for by tempo, and only a sudden one by a seek', () => {
  const frame = watchFrames()
  const frames = (count: number, behindS: number) => Array.from({ length: count }, () => frame(behindS))
  const steady = frames(200, 0.3)
  expect(steady.some(({ seek }, i) => seek && i > 0)).toBe(false)
  expect(steady.at(-1)?.tempo).toBeCloseTo(1.08)
  // The first 0.9 departs by 0.6 from the median of 0.3, so it seeks and empties the window; the
  // 89 readings left can't fill 120 again.
  expect(frames(90, 0.9).filter(({ seek }) => seek)).toHaveLength(1)
  expect(frames(20, 0.001).at(-1)?.tempo).toBe(1)
})

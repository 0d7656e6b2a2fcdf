/*
 * Pins down how progress through an easing turns into values read from keyframes. Expected numbers
 * are worked out by hand for the plain easings, while sampled curves are compared by identity and
 * shape. The later tests pass small literal keyframes through the channel readers, so one failure
 * there can come from the easing chosen, the segment found or the blend between its ends.
 */
import { expect, test } from 'vitest'
import type { Keyframe } from '../types'
import { applyEasing, normalizeBezier, sampleCustomEasing } from './easing'
import { channelAt, keyframeEaseTables, opacityAt } from './keyframes'

const x = (keyframe: Keyframe) => keyframe.xPct

test.each([
  ['ease-in', 0.5, 0.25],
  ['ease-out', 0.5, 0.75],
  ['ease-in-out', 0.5, 0.5],
  ['hold', 0.999, 0],
  ['hold', 1, 1],
  ['custom', 0.3, 0.3], // without a curve
  ['linear', -0.2, 0],
  ['linear', 1.3, 1],
])('%s at %d is %d', (easing, t, eased) => {
  expect(applyEasing(easing, t)).toBe(eased)
})

test('a custom curve is sampled once, from end to end, and never runs backwards', () => {
  const table = sampleCustomEasing({ x1: 1, y1: 0.2, x2: 0, y2: 0.9 })
  // Out-of-range x handles are clamped and 0.90004 rounds to 0.9, so both calls mean one curve and
  // must share one table object.
  expect(sampleCustomEasing({ x1: 1.4, y1: 0.2, x2: -3, y2: 0.90004 })).toBe(table)
  // The table alternates x and y, so even indexes hold the x values.
  const xs = table.filter((_, i) => i % 2 === 0)
  expect(xs).toHaveLength(33)
  expect(xs).toEqual(xs.toSorted((a, b) => a - b))
  expect([...table.slice(0, 2), ...table.slice(-2)]).toEqual([0, 0, 1, 1])
  expect(normalizeBezier({ x1: 1.4, y1: -0.2, x2: 0.3333, y2: NaN })).toEqual({
    x1: 1,
    y1: 0,
    x2: 0.333,
    y2: 0,
  })
})

test('a channel follows its own easing, and the keyframe’s when asked without a name', () => {
  const keyframes: Keyframe[] = [
    { atMs: 0, xPct: 0, easing: 'ease-in', eases: { position: { easing: 'hold' } } },
    { atMs: 400, easing: 'linear' }, // keys nothing here
    { atMs: 1000, xPct: 100, easing: 'linear' },
  ]
  const at = (t: number, channel?: string) => channelAt({ keyframes }, x, t, channel)
  // At 500 the keyframe at 400 is skipped for lacking xPct: raw 0.5 eases in to 0.25, giving 25 of
  // 100.
  expect([at(-50), at(500), at(2000)]).toEqual([0, 25, 100])
  expect([at(999, 'position'), at(1000, 'position')]).toEqual([0, 100])
  expect(channelAt({ keyframes }, keyframe => keyframe.scale, 500)).toBeUndefined()
})

test('opacity falls back to the clip’s', () => {
  const keyframes: Keyframe[] = [
    { atMs: 0, opacity: 1, easing: 'linear' },
    { atMs: 1000, opacity: 0.2, easing: 'linear' },
  ]
  expect(opacityAt({ opacity: 0.7 }, 500)).toBe(0.7)
  expect(opacityAt({ opacity: 0.7, keyframes }, 500)).toBeCloseTo(0.6)
})

test('easing tables: an own easing wins over the hold list', () => {
  const curve = { x1: 0, y1: 0, x2: 1, y2: 1 }
  const keyframe: Keyframe = {
    atMs: 0,
    easing: 'custom',
    curve,
    hold: ['opacity', 'position'],
    eases: { position: { easing: 'ease-in' } },
  }
  // Position stands in both lists; hold entries are written first, so its own ease-in replaces
  // one.
  expect(keyframeEaseTables(keyframe)).toEqual({
    curve,
    table: sampleCustomEasing(curve),
    eases: { opacity: { easing: 'hold' }, position: { easing: 'ease-in' } },
  })
  expect(keyframeEaseTables({ atMs: 0, easing: 'linear' })).toEqual({})
})

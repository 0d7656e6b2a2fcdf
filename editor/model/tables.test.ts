/*
 * Pins down small pure functions by fixed examples: time labels, the nearest aspect ratio, the
 * window of a transition and the choice of a shape.
 */
import { expect, test } from 'vitest'
import { closestAspectKey } from './aspects'
import { transitionWindow, xfadeFilter } from './clipTransitions'
import { shapePreset } from './shapes'
import { clockLabel } from './time'

// Tenths are cut off and not rounded, times below zero read as zero, and minutes run on past 59.
test.each([
  [0, '00:00.0'],
  [-250, '00:00.0'],
  [999, '00:00.9'],
  [59_999.9, '00:59.9'],
  [61_234, '01:01.2'],
  [6_000_000, '100:00.0'],
])('%d ms reads %s', (ms, label) => {
  expect(clockLabel(ms)).toBe(label)
})

test.each([
  [1280, 720, '16:9'],
  [1024, 768, '4:3'],
  [1080, 1350, '4:5'],
])('%d × %d is nearest to %s', (width, height, key) => {
  expect(closestAspectKey(width, height)).toBe(key)
})

test('a transition is no longer than its clips and centred on their cut', () => {
  const left = { startMs: 0, durationMs: 600, transitionAfter: { type: 'fade', durationMs: 1000 } }
  const next = (startMs: number) => ({ startMs, durationMs: 5000, transitionAfter: null })
  // The 1000 ms asked for shrink to the 600 of the left clip, half on each side of its end at 600.
  // A gap of 20 ms still counts as a cut, one of 24 does not.
  expect(transitionWindow(left, next(620))).toEqual({
    type: 'fade',
    durationMs: 600,
    startMs: 300,
    endMs: 900,
  })
  expect(transitionWindow(left, next(624))).toBeNull()
  expect(transitionWindow(left, undefined)).toBeNull()
  expect(xfadeFilter('fadeblack')).toBe('transition=fadeblack')
})

test('a shape is found by key, then by kind', () => {
  // An unknown name falls back to the rectangle.
  expect(['glass', 'circle', 'star'].map(name => shapePreset(name).key)).toEqual(['glass', 'circle', 'rect'])
})

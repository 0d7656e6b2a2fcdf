/*
 * Checks how gradients are created, change type, and gain or lose colours within their limits.
 */
import { expect, test } from 'vitest'
import type { Gradient } from '../../model/types'
import { addGradientStop, gradientOfType, removeStop } from './gradientEdits'

/**
 * Keeps the offsets in the order given, so that unsorted stops can be tested.
 */
const gradient = (...offsets: number[]): Gradient => ({
  type: 'linear',
  angleDeg: 90,
  stops: offsets.map((offset, i) => ({ offset, color: i % 2 ? '#000000' : '#FFFFFF' })),
})

test('a first gradient starts in the colour of the fill', () => {
  expect(gradientOfType('conic', null, '#123456')).toEqual({
    type: 'conic',
    angleDeg: 0,
    stops: [
      { offset: 0, color: '#123456' },
      { offset: 1, color: '#E93D82' },
    ],
  })
  // An existing gradient keeps its angle and stops; the fill colour goes unused.
  expect(gradientOfType('radial', gradient(0, 1), '#123456')).toEqual({ ...gradient(0, 1), type: 'radial' })
})

// The new colour lands in the middle of the widest gap: sorted, the last case has 0.2 to 1, hence
// 0.6.
test.each([
  { stops: [0, 1], added: 0.5 },
  { stops: [0, 0.5, 1], added: 0.25 }, // the first of equal gaps
  { stops: [1, 0, 0.2], added: 0.6 }, // in no order
])('a colour added to $stops goes to $added', ({ stops, added }) => {
  expect(addGradientStop(gradient(...stops)).stops.at(-1)?.offset).toBe(added)
})

test('there are two to five colours', () => {
  // At either limit the count stays as it is.
  expect(addGradientStop(gradient(0, 0.2, 0.4, 0.6, 1)).stops).toHaveLength(5)
  expect(removeStop(gradient(0, 1), 0).stops).toHaveLength(2)
})

/*
 * Checks that a channel counts as silent past its end.
 */
import { expect, test } from 'vitest'
import { toMono } from './toMono'

test('channels of any length are mixed evenly', () => {
  expect([...toMono([[1, 1], [0]], 2)]).toEqual([0.5, 0.5])
  expect([...toMono([], 3)]).toEqual([0, 0, 0])
})

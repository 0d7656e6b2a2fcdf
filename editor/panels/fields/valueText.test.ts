/*
 * Checks how typed text becomes a value, how a value becomes text, and how a slider value lands on
 * a step.
 */
import { expect, test } from 'vitest'
import { snapToStep } from './steps'
import { parseValue, valueText } from './valueText'

test.each([
  ['45', 0.45],
  ['45 %', 0.45],
  ['-3,5', -0.035],
  ['', 0],
  ['loud', null],
])('%j is typed as per cent', (text, value) => {
  expect(parseValue(text, { factor: 100, unit: '%' })).toBe(value)
})

test('numbers are written as their rows want them', () => {
  expect(valueText(0.8, { factor: 100, unit: '%' })).toBe('80%')
  expect(valueText(3, { decimals: 1, fixed: true, signed: true })).toBe('+3.0')
  expect(valueText(37.5, { decimals: 1 })).toBe('37.5')
  expect(valueText(0, { zero: '—' })).toBe('—')
})

// For 0.33, (0.33 - 0.05) / 0.05 = 5.6 rounds to 6 steps, giving 0.05 + 0.3 = 0.35; 0 and 2 are
// clamped to the ends.
test('a slider stands on its steps and at its ends', () => {
  const range = { min: 0.05, max: 1, step: 0.05 }
  expect([0, 0.33, 2].map(value => snapToStep(value, range))).toEqual([0.05, 0.35, 1])
})

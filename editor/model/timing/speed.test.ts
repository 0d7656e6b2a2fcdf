/*
 * Pins the arithmetic of speed curves, the slider scale and sound fades to worked numbers. The
 * ready-made ramps serve as input, some looked up by key, so changing a ramp's points can break
 * expectations here. The tests share no changing state.
 */
import { expect, test } from 'vitest'
import { fadeCurveGain } from '../sound/fades'
import {
  matchSpeedPreset,
  meanSpeed,
  normalizeSpeedCurve,
  sourceOffsetAt,
  sourceTimeAt,
  speedAt,
  speedToSlider,
  sliderToSpeed,
} from './speed'
import { SPEED_RAMPS } from './speedRamps'

const curveOf = (key: string) => {
  const ramp = SPEED_RAMPS.find(entry => entry.key === key)
  if (!ramp) throw new Error(`No ramp ${key}`)
  return ramp.curve
}

test('the ramps’ mean speeds', () => {
  // A smooth stretch averages its two end speeds, so slow-down gives (3 + 0.4) / 2 = 1.7.
  const means = SPEED_RAMPS.map(ramp => [ramp.key, Number(meanSpeed(ramp.curve).toFixed(4))])
  expect(Object.fromEntries(means)).toEqual({
    normal: 1,
    'slow-down': 1.7,
    'speed-up': 1.7,
    hero: 1.2775,
    surge: 2,
    'flash-in': 1.33,
    'flash-out': 1.33,
    stutter: 1.55,
  })
})

test('a ramp decides how much source has played', () => {
  const clip = { durationMs: 1000, speedCurve: curveOf('slow-down') }
  expect(speedAt(clip.speedCurve, 0.25)).toBeCloseTo(2.59375)
  expect(sourceOffsetAt(clip, 500)).toBeCloseTo(1256.25, 2)
  expect(sourceOffsetAt(clip, 9999)).toBeCloseTo(1700)
  // So short a time is summed in a single step, sampled at its middle, 1.5 of 1000 ms.
  expect(sourceOffsetAt(clip, 3)).toBeCloseTo(3 * speedAt(clip.speedCurve, 0.0015))
})

test('a reversed clip plays from the far end back to its in-point', () => {
  const clip = { durationMs: 1000, speed: 2, reversed: true } as const
  // The whole clip plays 2000 ms of source; after 250 ms, 500 have played, which leaves 1500.
  expect([0, 250, 1000].map(t => sourceTimeAt(clip, t))).toEqual([2000, 1500, 0])
})

test('curves are put in order and recognised', () => {
  expect(
    normalizeSpeedCurve({ points: [{ atPct: 0.5, speed: 2 }], smooth: true }).points.map(
      point => point.atPct,
    ),
  ).toEqual([0, 0.5, 1])
  expect(matchSpeedPreset(undefined)).toBe('normal')
  expect(matchSpeedPreset(structuredClone(curveOf('hero')))).toBe('hero')
  // No points become a steady speed of 1, yet the smooth flag sets this apart from the normal
  // ramp.
  expect(matchSpeedPreset({ points: [], smooth: true })).toBeNull()
})

test('the speed slider has normal speed in the middle', () => {
  // The scale is logarithmic: 1 is four times 0.25 and a quarter of 4, hence the middle.
  expect([0.25, 1, 4].map(speedToSlider)).toEqual([0, 0.5, 1])
  expect(sliderToSpeed(speedToSlider(2.5))).toBeCloseTo(2.5)
})

test.each([
  ['exponential', [0.032059, 0.119203, 0.356086]],
  ['logistic', [0.070104, 0.5, 0.929896]],
  ['linear', [0.25, 0.5, 0.75]],
])('a %s fade', (curve, gains) => {
  expect([0.25, 0.5, 0.75].map(t => Number(fadeCurveGain(curve, t).toFixed(6)))).toEqual(gains)
})

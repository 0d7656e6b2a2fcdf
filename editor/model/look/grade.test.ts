/*
 * Checks the grading maths with numbers that can be worked out by hand, then the rules for mixing,
 * weakening and choosing grades. Later cases cover the automatic correction and the list of looks.
 * The helpers fill in neutral values, so each case names only what it changes.
 */
import { expect, test } from 'vitest'
import type { ColorGrade, Keyframe } from '../types'
import {
  GRADE_DEFAULTS,
  gradeAtStrength,
  gradeColorMatrix,
  gradeLut,
  isNeutralGrade,
  lerpGrade,
  sameGrade,
  staticGrade,
} from './grade'
import { autoColorGrade, imageColorStats, matchColorGrade } from './gradeMatch'
import { LOOK_CATEGORIES, LOOK_PRESETS } from './looks'
import { evalCurve, identityCurves, normalizeCurvePoints } from './toneCurve'

const grade = (values: Partial<ColorGrade>): ColorGrade => ({ ...GRADE_DEFAULTS, ...values })
const bent = { x: 0.5, y: 0.6 }
const curves = { ...identityCurves(), master: [{ x: 0, y: 0 }, bent, { x: 1, y: 1 }] }

// Exposure 0.5 multiplies by 2 to the power 0.75, so 0.5 becomes 0.8409. Contrast 0.5 stretches
// the distance from the middle: -0.25 times 1.5, plus 0.5, is 0.125.
test.each([
  { values: { exposure: 0.5 }, input: 0.5, output: 0.8409 },
  { values: { contrast: 0.5 }, input: 0.25, output: 0.125 },
  { values: { shadows: 1 }, input: 0, output: 0.5 },
  { values: { highlights: -1 }, input: 1, output: 0.5 },
  { values: { curves }, input: 0.25, output: 0.3 },
])('$values turns $input into $output', ({ values, input, output }) => {
  // The tables hold 33 entries, so an input has to be a multiple of 1/32: 0.25 is entry 8.
  expect(gradeLut(grade(values)).g[input * 32]).toBe(output)
})

test('without saturation every channel is the brightness', () => {
  const matrix = gradeColorMatrix(grade({ saturation: -1 }))
  // Rows are five numbers long; the slice leaves out the alpha and offset columns.
  for (const row of [0, 5, 10]) expect(matrix.slice(row, row + 3)).toEqual([0.2126, 0.7152, 0.0722])
  expect(gradeColorMatrix(grade({}))).toEqual([1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0])
})

test('curve points are made to reach from end to end', () => {
  expect(normalizeCurvePoints([{ x: 0.3, y: 0.4 }]).map(point => [point.x, point.y])).toEqual([
    [0, 0.4],
    [0.3, 0.4],
    [1, 0.4],
  ])
  // Of two points almost on top of each other the later one stays. It has index 1 because an end
  // point is put before it.
  expect(
    normalizeCurvePoints([
      { x: 0.5, y: 1 },
      { x: 0.50005, y: 0 },
    ])[1],
  ).toEqual({ x: 0.50005, y: 0 })
  expect(evalCurve([], 0.5)).toBe(0.5)
})

test('curves mix only with partners, and fade with the strength of a look', () => {
  // The bent master curve has a different number of points from the straight one, so the first
  // grade's curves stay whole while exposure is halved.
  expect(lerpGrade(grade({ exposure: 1, curves }), grade({ curves: identityCurves() }), 0.5)).toEqual(
    grade({ exposure: 0.5, curves }),
  )
  const half = gradeAtStrength(grade({ exposure: 1, curves }), 0.5)
  expect(half.exposure).toBe(0.5)
  expect(half.curves?.master[1]).toEqual({ x: 0.5, y: 0.55 })
  expect(isNeutralGrade(gradeAtStrength(grade({ exposure: 1, curves }), 0))).toBe(true)
})

test('one grade for the whole clip, unless it changes', () => {
  const keyframes = (...grades: (ColorGrade | undefined)[]) =>
    grades.map((value, i): Keyframe => ({ atMs: i * 100, easing: 'linear', ...(value && { grade: value }) }))
  const color = grade({ exposure: 0.1 })
  const warm = grade({ temperature: 0.4 })
  // The two temperatures differ by less than the tolerance of 1e-6, so the clip counts as
  // unchanging and the first keyed grade is used.
  expect(staticGrade({ color, keyframes: keyframes(warm, { ...warm, temperature: 0.4 + 5e-7 }) })).toEqual(
    warm,
  )
  // The second keyframe stands for the clip's own colour, which differs from the warm grade, so
  // the clip is animated and falls back to its own.
  expect(staticGrade({ color, keyframes: keyframes(warm, undefined) })).toBe(color)
  expect(staticGrade({ color })).toBe(color)
  expect(sameGrade(undefined, grade({ tint: 2e-6 }))).toBe(false)
})

test('the correction works against a colour cast', () => {
  // Two green pixels with three fully transparent ones between them.
  const green = imageColorStats(new Uint8Array([40, 200, 40, 255, ...Array<number>(12), 20, 90, 20, 255]))
  // A positive tint lowers green in the colour matrix.
  expect(autoColorGrade(green).tint).toBe(0.4)
  expect(autoColorGrade(imageColorStats(new Uint8Array()))).toEqual(
    grade({ exposure: expect.closeTo(-0.08) }),
  )
  expect(matchColorGrade(green, green)).toEqual(GRADE_DEFAULTS)
})

test('looks are whole grades of known categories', () => {
  expect(LOOK_PRESETS).toHaveLength(25)
  expect(new Set(LOOK_PRESETS.map(look => look.category))).toEqual(new Set(LOOK_CATEGORIES))
})

/*
 * Works out a single CSS colour that stands for a look, by sending one fixed tone through the
 * grade's channel tables and then its colour matrix. Fields the look leaves out take their
 * defaults.
 */
import { GRADE_DEFAULTS, GRADE_LUT_STEPS, gradeColorMatrix, gradeLut } from '../../model/look/grade'
import { clamp } from '../../model/numbers'
import type { ColorGrade } from '../../model/types'

/** What becomes of a warm middle tone, close to skin, under a grade. */
const PROBE = { r: 0.62, g: 0.52, b: 0.44 }

export function lookColor(look: ColorGrade): string {
  const grade = { ...GRADE_DEFAULTS, ...look }
  const tables = gradeLut(grade)
  const matrix = gradeColorMatrix(grade)
  const read = (channel: keyof typeof PROBE) =>
    tables[channel][Math.round(PROBE[channel] * GRADE_LUT_STEPS)] ?? PROBE[channel]
  const probe = [read('r'), read('g'), read('b')]
  // Rows of the matrix are five entries long, hence the starts at 0, 5 and 10; the first three
  // entries weigh red, green and blue.
  const channels = [0, 5, 10].map(row => {
    const sum = probe.reduce((total, value, i) => total + value * (matrix[row + i] ?? 0), 0)
    return Math.round(clamp(sum, 0, 1) * 255)
  })
  return `rgb(${channels.join(',')})`
}

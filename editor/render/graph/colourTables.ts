import { hexBytes } from '../../model/look/color'
import {
  gradeColorMatrix,
  gradeLut,
  GRADE_LUT_STEPS,
  isNeutralGrade,
  LUMA_WEIGHTS,
} from '../../model/look/grade'
import { lerp, num, times } from '../../model/numbers'
import type { ColorGrade } from '../../model/types'
import type { LutList } from '../plan/planParts'
import { TO_RGB, TO_YUV } from './colourSpace'

function cubeText(rows: readonly (readonly number[])[]): string {
  return [`LUT_1D_SIZE ${rows.length}`, ...rows.map(row => row.map(value => num(value, 6)).join(' '))].join(
    '\n',
  )
}

const lookUp = (luts: LutList, cube: string) => `lut1d=file=${luts.placeholder(cube)}:interp=linear`

const mixer = (values: readonly number[]) =>
  `colorchannelmixer=${values.map(value => num(value, 6)).join(':')}`

const isIdentity = (matrix: readonly number[]) => matrix.every((value, i) => value === (i % 5 === 0 ? 1 : 0))

/** A grade: first the tables for each channel, then the matrix that mixes them. Empty when neutral. */
export function gradeFilterChain(grade: ColorGrade | null | undefined, luts: LutList): string[] {
  if (!grade || isNeutralGrade(grade)) return []
  const { r, g, b } = gradeLut(grade)
  const rows = times(GRADE_LUT_STEPS + 1, i => [r[i] ?? 0, g[i] ?? 0, b[i] ?? 0])
  const isFlat = rows.every((row, i) => row.every(value => Math.abs(value - i / GRADE_LUT_STEPS) < 1e-4))
  const matrix = gradeColorMatrix(grade).filter((_, i) => i % 5 !== 4)
  return [
    TO_RGB,
    ...(isFlat ? [] : [lookUp(luts, cubeText(rows))]),
    ...(isIdentity(matrix) ? [] : [mixer(matrix)]),
    TO_YUV,
  ]
}

/** From one colour in the darks to another in the lights. */
export function duotoneLutCube(shadow: string, highlight: string): string {
  const [dark, light] = [hexBytes(shadow), hexBytes(highlight)]
  return cubeText(times(256, i => ([0, 1, 2] as const).map(c => lerp(dark[c], light[c], i / 255) / 255)))
}

/** Filters that turn an RGB picture into its duotone. */
export function duotoneFilters(luts: LutList, shadow: string, highlight: string): string[] {
  const grey = [...LUMA_WEIGHTS, 0]
  return [mixer([...grey, ...grey, ...grey, 0, 0, 0, 1]), lookUp(luts, duotoneLutCube(shadow, highlight))]
}

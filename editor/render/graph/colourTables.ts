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
import type { PhotoProfile } from '../plan/planOptions'
import type { LutList } from '../plan/planParts'
import { EXACT, TO_RGB, TO_YUV } from './colourSpace'

function cubeText(rows: readonly (readonly number[])[]): string {
  return [`LUT_1D_SIZE ${rows.length}`, ...rows.map(row => row.map(value => num(value, 6)).join(' '))].join(
    '\n',
  )
}

const lookUp = (luts: LutList, cube: string) => `lut1d=file=${luts.placeholder(cube)}:interp=linear`

/** Mixes the colours by a matrix. FFmpeg takes no part over 2; what a stronger mix lacks then follows as a gain. */
function mixer(matrix: readonly number[]): string {
  const gain = Math.max(1, ...matrix.map(part => Math.abs(part) / 2))
  const parts = matrix.map((part, i) => num(i < 12 ? part / gain : part, 6)) // the last row is transparency
  const raised = `'val*${num(gain, 6)}+0.5'`
  const mix = `colorchannelmixer=${parts.join(':')}`
  return gain > 1 ? `${mix},lutrgb=r=${raised}:g=${raised}:b=${raised}` : mix
}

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

/** Brightness of a screen's white in nits, for which films of high dynamic range are graded. */
const WHITE_NITS = 203
const MOST_NITS = 1000
/** Up to here brightness is kept; the rest is pressed together below white. */
const KNEE = 0.6

/** Nits of a stored value, 0..1. */
const nitsOf = {
  pq(value: number): number {
    const root = value ** (1 / 78.84375)
    return 10_000 * (Math.max(0, root - 0.8359375) / (18.8515625 - 18.6875 * root)) ** (1 / 0.1593017578125)
  },
  hlg(value: number): number {
    const scene =
      value <= 0.5 ? value ** 2 / 3 : (Math.exp((value - 0.55991073) / 0.17883277) + 0.28466892) / 12
    return MOST_NITS * scene ** 1.2
  },
}

function toScreen(nits: number): number {
  const light = nits / WHITE_NITS
  if (light <= KNEE) return light
  const [over, most] = [light, MOST_NITS / WHITE_NITS].map(level => (level - KNEE) / (1 - KNEE)) as [
    number,
    number,
  ]
  return Math.min(1, KNEE + ((1 - KNEE) * over * (1 + over / most ** 2)) / (1 + over))
}

/** From the wide colours of such films to those of ordinary screens. */
const BT2020_TO_BT709 = [
  ...[1.6605, -0.5876, -0.0728, 0],
  ...[-0.1246, 1.1329, -0.0083, 0],
  ...[-0.0182, -0.1006, 1.1187, 0],
  ...[0, 0, 0, 1],
]

/** Makes an ordinary picture of one with high dynamic range. */
export function ordinaryRange(luts: LutList, hdr: 'pq' | 'hlg'): string[] {
  const steps = 1024
  const rows = times(steps, i => {
    const light = toScreen(nitsOf[hdr](i / (steps - 1)))
    return [light, light, light]
  })
  const stored = `'maxval*pow(val/maxval,1/2.4)'`
  return [
    'format=gbrp16', // light is mixed as it is, which takes many levels in the darks
    lookUp(luts, cubeText(rows)),
    mixer(BT2020_TO_BT709),
    `lutrgb=r=${stored}:g=${stored}:b=${stored}`,
    TO_YUV,
  ]
}

/** Shows a photo in the colours that its profile means, as browsers do. */
export function profiledColours(luts: LutList, { light, matrix }: PhotoProfile): string[] {
  const level = 'val/maxval'
  const stored = `'maxval*if(lte(${level},0.0031308),12.92*${level},1.055*pow(${level},1/2.4)-0.055)'`
  return [
    `format=yuva444p,scale=in_color_matrix=bt709:in_range=tv:${EXACT},format=gbrap16`,
    lookUp(luts, cubeText(light.map(value => [value, value, value]))),
    mixer([...matrix.flatMap(row => [...row, 0]), 0, 0, 0, 1]),
    `lutrgb=r=${stored}:g=${stored}:b=${stored}`,
    `scale=out_color_matrix=bt709:out_range=tv:${EXACT}`,
  ]
}

/*
 * Turns a colour grade into the tables and matrix that renderers apply, and compares, mixes and
 * weakens grades. Brightness settings and curves end up in gradeLut, saturation and colour balance
 * in gradeColorMatrix, so a full result needs both. Missing settings count as 0 throughout. The
 * mixing functions return new parameters, though curves may be shared with the grade they came
 * from. For clips with keyframes, the last functions decide whether one grade can stand for the
 * whole length.
 */
import { clamp, lerp, roundTo, times } from '../numbers'
import type { ColorGrade, CurvePoint, EditorClip, GradeCurves } from '../types'
import { evalCurve, isIdentityCurve, normalizeCurvePoints } from './toneCurve'

type GradeOrNone = ColorGrade | null | undefined

export const GRADE_PARAMS = [
  'exposure',
  'contrast',
  'saturation',
  'temperature',
  'tint',
  'highlights',
  'shadows',
] as const
type GradeParams = Record<(typeof GRADE_PARAMS)[number], number>

export const GRADE_DEFAULTS: Readonly<ColorGrade> = {
  exposure: 0,
  contrast: 0,
  saturation: 0,
  temperature: 0,
  tint: 0,
  highlights: 0,
  shadows: 0,
}

export const GRADE_LUT_STEPS = 32

/** Brightness weights of red, green and blue (Rec. 709). */
export const LUMA_WEIGHTS = [0.2126, 0.7152, 0.0722] as const

const CURVE_KEYS = ['master', 'r', 'g', 'b'] as const

function mapCurves(curve: (key: keyof GradeCurves) => CurvePoint[]): GradeCurves {
  return { master: curve('master'), r: curve('r'), g: curve('g'), b: curve('b') }
}

/**
 * Builds a new object with just the seven parameters, so curves have to be added back by the
 * caller.
 */
function mapParams(value: (key: keyof GradeParams) => number): GradeParams {
  return Object.fromEntries(GRADE_PARAMS.map(key => [key, value(key)])) as GradeParams
}

/**
 * No grade, all zeros and straight curves are equally neutral; a setting counts as soon as it is
 * not exactly 0.
 */
export function isNeutralGrade(grade: GradeOrNone): boolean {
  if (!grade) return true
  const { curves } = grade
  return (
    GRADE_PARAMS.every(key => !grade[key]) &&
    (!curves || CURVE_KEYS.every(key => isIdentityCurve(curves[key])))
  )
}

/**
 * Numbers may differ by rounding noise, but curves must match exactly as JSON. Straight curves
 * therefore differ from missing ones here, though both are neutral.
 */
export function sameGrade(a: GradeOrNone, b: GradeOrNone): boolean {
  return (
    GRADE_PARAMS.every(key => Math.abs((a?.[key] ?? 0) - (b?.[key] ?? 0)) <= 1e-6) &&
    JSON.stringify(a?.curves ?? null) === JSON.stringify(b?.curves ?? null)
  )
}

/**
 * What brightness and curves make of each channel, for inputs 0/32 to 32/32. Every renderer applies these
 * tables first and the matrix after them, in sRGB.
 */
export function gradeLut(grade: ColorGrade): Record<'r' | 'g' | 'b', number[]> {
  const { exposure = 0, contrast = 0, shadows = 0, highlights = 0, curves } = grade
  // The order matters: exposure, contrast, shadows, then highlights, each working on the result
  // before it. Clamping waits until the end, so contrast below 0 can still bring back values that
  // exposure pushed over 1.
  const tones = times(GRADE_LUT_STEPS + 1, i => {
    const exposed = (i / GRADE_LUT_STEPS) * 2 ** (1.5 * exposure)
    const stretched = (exposed - 0.5) * (1 + contrast) + 0.5
    // Reaches only values below 0.5 and grows towards black: at 0.25, shadows of 0.4 add 0.5 × 0.4
    // × 0.25, which is 0.05.
    const opened = stretched + 0.5 * shadows * Math.max(0, 1 - 2 * stretched) ** 2
    return clamp(opened + 0.5 * highlights * Math.max(0, 2 * opened - 1) ** 2, 0, 1)
  })
  const throughCurve = (value: number, points: CurvePoint[] | undefined) =>
    !points || isIdentityCurve(points) ? value : evalCurve(points, value)
  // The master curve comes first and the channel's own curve works on its output; swapping them
  // would change the picture.
  const table = (channel: 'r' | 'g' | 'b') =>
    tones.map(tone =>
      roundTo(clamp(throughCurve(throughCurve(tone, curves?.master), curves?.[channel]), 0, 1), 4),
    )
  return { r: table('r'), g: table('g'), b: table('b') }
}

/** Saturation, temperature and tint as a 4 × 5 matrix in row order, as SVG filters take it. */
export function gradeColorMatrix(grade: ColorGrade): number[] {
  const { saturation = 0, temperature = 0, tint = 0 } = grade
  const s = 1 + saturation
  // The weights add up to 1, so with temperature and tint at 0 each row does too and greys keep
  // their value. At saturation -1, s is 0 and each row is just the weights.
  const [r, g, b] = LUMA_WEIGHTS.map(weight => (1 - s) * weight) as [number, number, number]
  return [
    [r + s + 0.18 * temperature, g, b, 0, 0],
    [r, g + s - 0.15 * tint, b, 0, 0],
    [r, g, b + s - 0.18 * temperature, 0, 0],
    [0, 0, 0, 1, 0],
  ].flat()
}

/** Curves mix only when their points pair up; otherwise the first grade's stay for the whole way. */
function lerpCurves(from: GradeCurves, to: GradeCurves, t: number): GradeCurves {
  // Normalizing first gives both sides their end points, so the counts compared below are of
  // complete curves.
  const a = mapCurves(key => normalizeCurvePoints(from[key]))
  const b = mapCurves(key => normalizeCurvePoints(to[key]))
  // One channel with unequal counts keeps all four from mixing.
  if (CURVE_KEYS.some(key => a[key].length !== b[key].length)) return from
  return mapCurves(key =>
    a[key].map((point, i) => {
      const target = b[key][i] ?? point
      return { x: lerp(point.x, target.x, t), y: lerp(point.y, target.y, t) }
    }),
  )
}

export function lerpGrade(from: ColorGrade, to: ColorGrade, t: number): ColorGrade {
  // Curves on just one side apply at full strength for the whole way; they are not faded in.
  const curves = from.curves && to.curves ? lerpCurves(from.curves, to.curves, t) : (from.curves ?? to.curves)
  return { ...mapParams(key => lerp(from[key] ?? 0, to[key] ?? 0, t)), ...(curves && { curves }) }
}

/** A look turned down: everything is moved towards neutral. */
export function gradeAtStrength(grade: ColorGrade, strength: number): ColorGrade {
  const amount = clamp(strength, 0, 1)
  const params = mapParams(key => (grade[key] ?? 0) * amount)
  const { curves } = grade
  // Near zero the curves are dropped altogether, which leaves a look at strength 0 neutral.
  if (!curves || amount <= 0.001) return params
  // A point on the diagonal changes nothing, so y moves towards x: at half strength (0.5, 0.6)
  // becomes (0.5, 0.55).
  const flatter = ({ x, y }: CurvePoint) => ({ x, y: lerp(x, y, amount) })
  return { ...params, curves: mapCurves(key => normalizeCurvePoints(curves[key]).map(flatter)) }
}

type Graded = Pick<EditorClip, 'keyframes' | 'color'>

/** A keyframe without a grade stands for the clip's own. */
export function gradeIsAnimated(clip: Graded): boolean {
  const keyframes = clip.keyframes ?? []
  // Without any keyed grade all keyframes would stand for the clip's own, so nothing can change.
  if (!keyframes.some(keyframe => keyframe.grade)) return false
  const grades = keyframes.map(keyframe => keyframe.grade ?? clip.color)
  return grades.some(grade => !sameGrade(grade, grades[0]))
}

/** The one grade for renderers that can't follow a grade over time. */
export function staticGrade(clip: Graded): ColorGrade | undefined {
  const keyed = clip.keyframes?.find(keyframe => keyframe.grade)?.grade
  // A grade that changes over time gives way to the clip's own, which may be undefined.
  return keyed && !gradeIsAnimated(clip) ? keyed : clip.color
}

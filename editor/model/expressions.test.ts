// @vitest-environment node
import { beforeAll, expect, test } from 'vitest'
import {
  ATMOS_LAYERS,
  atmosLayerOffset,
  atmosLayerOffsetExpr,
  atmosWindow,
  atmosWindowExpr,
} from './fx/atmosphere'
import * as levels from './fx/levels'
import { spotlightCentre, spotlightCentreExpr } from './fx/spotlight'
import { keyframeChannelExpr } from './motion/keyframeExpr'
import { channelAt } from './motion/keyframes'
import { num, times } from './numbers'
import { evaluateInFfmpeg, SAMPLE_RATE } from './testing/ffmpegExpressions'
import type { Easing, FxSpan, Keyframe } from './types'

const SECONDS = 4

/**
 * One formula in two forms: the expression counts `t` in seconds, while the page function is given
 * milliseconds.
 */
interface Pair {
  name: string
  expression: string
  page: (ms: number) => number
}

const easings: Easing[] = [
  { easing: 'linear' },
  { easing: 'ease-in' },
  { easing: 'ease-out' },
  { easing: 'ease-in-out' },
  { easing: 'hold' },
  { easing: 'custom', curve: { x1: 0.9, y1: 0.1, x2: 0.1, y2: 0.7 } },
  { easing: 'custom', curve: { x1: 0, y1: 1, x2: 0, y2: 0 } }, // falls in between
]

/**
 * Runs from 500 to 2600 ms, so the four seconds sampled also cover the time before and after the
 * effect.
 */
const spanWith = (easing: Easing, more: Partial<FxSpan> = {}): FxSpan => ({
  id: 'fx-1',
  type: 'fade',
  startMs: 500,
  durationMs: 2100,
  params: {},
  ...easing,
  ...more,
})

const spanPairs = easings.flatMap((easing): Pair[] => {
  const span = spanWith(easing)
  const out = spanWith(easing, { params: { direction: 'out' } })
  // The first curve value tells the two custom easings apart in the test names: 0.9 and 0.
  const title = `${easing.easing} ${easing.curve?.x1 ?? ''}`
  return [
    {
      name: `in ${title}`,
      expression: levels.rampLevelExpr(span, 't'),
      page: ms => levels.rampLevel(span, ms),
    },
    {
      name: `out ${title}`,
      expression: levels.rampLevelExpr(out, 't'),
      page: ms => levels.rampLevel(out, ms),
    },
    {
      name: `presence ${title}`,
      expression: levels.presenceLevelExpr(span, 't'),
      page: ms => levels.presenceLevel(span, ms),
    },
    {
      name: `pop ${title}`,
      expression: levels.popScaleExpr(levels.rampLevelExpr(span, 't')),
      page: ms => levels.popScale(levels.rampLevel(span, ms)),
    },
  ]
})

/**
 * An effect whose beginning was cut off. Both spans end at 1200 ms, but the whole one began at
 * -900, so 900 of its 2100 ms, about 43 %, have passed when this one starts.
 */
const cutSpan = spanWith(
  { easing: 'ease-in' },
  { startMs: 0, durationMs: 1200, whole: { startMs: -900, durationMs: 2100 } },
)
const cutPairs: Pair[] = [
  {
    name: 'rest of an entrance',
    expression: levels.rampLevelExpr(cutSpan, 't'),
    page: ms => levels.rampLevel(cutSpan, ms),
  },
  {
    name: 'rest of a lasting effect',
    expression: `${levels.presenceLevelExpr(cutSpan, 't')}*${levels.fxClockExpr(cutSpan, 't')}`,
    // The expression's clock counts seconds and the page's counts milliseconds, hence the
    // division. The product tests level and clock in one pair.
    page: ms => (levels.presenceLevel(cutSpan, ms) * levels.fxClockMs(cutSpan, ms)) / 1000,
  },
]

function keyframePair(name: string, keyframes: Keyframe[]): Pair {
  const read = (keyframe: Keyframe) => keyframe.xPct
  return {
    name,
    expression: keyframeChannelExpr(keyframes, read, '(t-0.1)', 'position'),
    // The 100 ms match the `(t-0.1)` above: a keyframe at 200 ms takes effect at 300 ms on both
    // sides.
    page: ms => channelAt({ keyframes }, read, ms - 100, 'position') ?? NaN,
  }
}

const mixedKeyframes: Keyframe[] = [
  ...easings.map((easing, i): Keyframe => ({ atMs: 200 + i * 400, xPct: (i * 37) % 90, ...easing })),
  { atMs: 3000, easing: 'linear', opacity: 1 }, // has no place of its own
  { atMs: 3100, xPct: 12, easing: 'linear', eases: { position: { easing: 'ease-in' } } },
  { atMs: 3300, xPct: -40, easing: 'linear', hold: ['position'] },
  { atMs: 3700, xPct: 5, easing: 'linear' },
]

/**
 * A keyframe every 10 ms, the last at 3990, tests an expression for a very long list. The easings
 * take turns, and the fallback is there for the type alone, as the index stays within the list.
 */
const longAnimation = times(400, (i): Keyframe => ({
  atMs: i * 10,
  xPct: (i * i) % 101,
  ...(easings[i % easings.length] ?? { easing: 'linear' }),
}))

const driftPairs = Object.values(ATMOS_LAYERS)
  .flat()
  .flatMap((layer): Pair[] => {
    // Slowed down and started late, so that no sample falls on the seam, where a hair's breadth is a tile.
    const clock = '(t/100+3.3)'
    // The same clock as the expression's, from milliseconds: the four seconds move it from 3.3 to
    // 3.34.
    const at = (ms: number) => ms / 100_000 + 3.3
    const offset = atmosLayerOffsetExpr(layer, clock)
    const corner = atmosWindowExpr(layer, clock)
    return [
      { name: `${layer.field} x`, expression: offset.x, page: ms => atmosLayerOffset(layer, at(ms)).x },
      { name: `${layer.field} y`, expression: offset.y, page: ms => atmosLayerOffset(layer, at(ms)).y },
      { name: `${layer.field} window`, expression: corner.y, page: ms => atmosWindow(layer, at(ms)).y },
    ]
  })

/**
 * The expression answers the corner of a pool 800 wide and the page its centre as a fraction of
 * the frame, so the pairs below multiply by the frame size and take off 400.
 */
const pool = spotlightCentreExpr('t', 1920, 1080, 800)

const pairs: Pair[] = [
  ...spanPairs,
  ...cutPairs,
  ...driftPairs,
  keyframePair('keyframes of every easing', mixedKeyframes),
  keyframePair('400 keyframes', longAnimation),
  { name: 'spotlight x', expression: pool.x, page: ms => spotlightCentre(ms / 1000).x * 1920 - 400 },
  { name: 'spotlight y', expression: pool.y, page: ms => spotlightCentre(ms / 1000).y * 1080 - 400 },
]

let rendered: number[][]
beforeAll(async () => {
  // One call evaluates all the expressions, and the results keep the order of `pairs`.
  rendered = await evaluateInFfmpeg(
    pairs.map(pair => pair.expression),
    SECONDS,
  )
})

// The table is built before `beforeAll` has run, so a row carries its index and looks up its
// samples only inside the test.
test.each(pairs.map((pair, i) => ({ ...pair, i })))('renderer and page agree: $name', ({ page, i }) => {
  const samples = rendered[i] ?? []
  // Without this check a missing result would pass: the worst difference of an empty list is 0.
  expect(samples).toHaveLength(SECONDS * SAMPLE_RATE)
  const worst = samples.reduce((most, value, n) => {
    const difference = Math.abs(value - page((n * 1000) / SAMPLE_RATE))
    return difference <= most ? most : difference // also when it is no number
  }, 0)
  // The same bound serves levels between 0 and 1 and positions in pixels.
  expect(worst).toBeLessThan(0.002)
})

test('only finite numbers get into a filter', () => {
  // A colon separates options in an FFmpeg filter, so such a string would add one of its own.
  // `[3]` would turn into a plain 3 inside a template.
  for (const value of [NaN, Infinity, undefined, '1:drawtext=x', [3]]) {
    expect(() => num(value as number, 4)).toThrow('Not a finite number')
  }
})

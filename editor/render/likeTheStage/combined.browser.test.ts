/*
 * Compares exports and captures with the stage where several features meet: transitions between
 * clips with looks, on the main layer and above it, effects on moving pictures, and clips that
 * were split. Each function adds named scenes to a reel, with a callback that fills the
 * composition and the times to look at. The table at the end hands these functions to
 * `differences`, which has to find nothing.
 */
import { expect, test } from 'vitest'
import { GRADE_DEFAULTS } from '../../model/look/grade'
import type { Keyframe } from '../../model/types'
import { differences } from '../testing/compareStage'
import { fx, type Film, type Reel, type Values } from '../testing/reel'

/**
 * The looks of the two sides are far apart, without colour against warm and bright, so a look that
 * slips over to the other clip shows.
 */
const grey = { color: { ...GRADE_DEFAULTS, saturation: -1 } }
const warm = { color: { ...GRADE_DEFAULTS, temperature: 1, exposure: 0.4 } }
const frame = { shape: 'circle', borderWidth: 20, borderColor: '#fc0' } as const
/** Where frames begin, since a transition is drawn for that moment. */
const THREE_TIMES = [666, 933, 1266]

/**
 * A straight movement over the first 1000 ms. It drifts five percent to the left and down unless
 * the values given say otherwise.
 */
const moving = (from: Partial<Keyframe>, to: Partial<Keyframe>): Values => ({
  keyframes: [
    { atMs: 0, easing: 'linear', xPct: 50, yPct: 50, ...from },
    { atMs: 1000, easing: 'linear', xPct: 45, yPct: 55, ...to },
  ],
})
const points = [
  { atPct: 0, speed: 0.5 },
  { atPct: 100, speed: 3 },
]

/** Each clip keeps its own look while one goes over into the other. */
function mainCuts(reel: Reel) {
  // The name is made of the type and the fields set, not of their values: grey to warm is "fade
  // color". Two cuts with the same type and fields would get the same name.
  const cut = (
    type: string,
    from: Values,
    to: Values,
    films: readonly [Film, Film] = ['bars', 'gradient'],
    times = THREE_TIMES,
  ) =>
    reel.scene(
      `${type} ${Object.keys({ ...from, ...to }).join(' ')}`,
      () => {
        reel.main({ ...from, transitionAfter: { type, durationMs: 800 } }, films[0])
        reel.main({ ...to, startMs: 1000 }, films[1])
      },
      times,
      2,
    )
  cut('fade', grey, warm)
  // Both sides move or look different here, so neither can borrow the place or the colours of the
  // other.
  cut('slide-left', { ...grey, ...moving({ scale: 1.5 }, { scale: 1.7 }) }, warm)
  cut('circle-open', {}, moving({ scale: 2 }, { scale: 1.8 }))
  cut('circle-open', {}, {}, ['bars', 'tall'])
  cut('pixelize', moving({ scale: 2 }, { scale: 2 }), {})
  cut('fade', { effects: [{ type: 'blur', amount: 1 }] }, { effects: [{ type: 'vignette', amount: 1 }] })
  // The spotlight lasts 1400 ms, past the cut at 1000, and so is still at work while the wipe
  // uncovers the second clip.
  cut('wipe-left', { fx: [fx('spotlight', {}, 1400)] }, { fx: [fx('duotone')] })
  cut('wipe-left', { fadeOutMs: 500 }, { fadeInMs: 500 })
  const speedCurve = { smooth: true, points }
  // Footage is that of the middle of a frame.
  cut('fade', { speed: 2.1, reversed: true }, { speedCurve }, ['bars', 'bars'], [700, 967, 1300])
}

function upperCuts(reel: Reel) {
  const cut = (type: string, from: Values, to: Values) =>
    reel.scene(
      `above, ${type} ${Object.keys({ ...from, ...to }).join(' ')}`,
      () => {
        reel.main({ durationMs: 2000 }, 'gradient')
        // Both clips go on this one layer, since a transition needs its neighbours on the same
        // track. The gradient behind them lasts the full two seconds and shows wherever they leave
        // room.
        const layer = reel.layer('video')
        const place = { transform: { xPct: 50, yPct: 50, scale: 0.6 } }
        reel.above({ ...place, ...from, transitionAfter: { type, durationMs: 800 } }, 'bars', layer)
        reel.above({ ...place, ...to, startMs: 1000 }, 'gradient', layer)
      },
      THREE_TIMES,
      2,
    )
  // Used for both sides, so the second clip starts its movement anew while the first is at the end
  // of its own.
  const turning = moving({ scale: 0.5, rotateDeg: 0 }, { scale: 0.6, rotateDeg: 8 })
  cut('slide-left', turning, turning)
  cut('fade', grey, warm)
  cut('fade', { opacity: 0.3 }, {})
  cut('fade', { fadeOutMs: 600 }, { fadeInMs: 600 })
  cut('wipe-left', { frame, ...grey }, { frame, ...warm })
  // Each side must keep its own opacity. One value for both would show in the uncovered or the
  // covered part.
  for (const type of ['wipe-left', 'radial', 'circle-open', 'circle-close']) {
    cut(type, { opacity: 0.8 }, { opacity: 0.4 })
  }
  cut('circle-open', { effects: [{ type: 'blur', amount: 1 }] }, { fx: [fx('duotone')] })
}

function zooms(reel: Reel) {
  const zoomed = moving({ scale: 1.5 }, { scale: 2 })
  for (const type of ['snow', 'spotlight', 'glitch', 'vignette', 'zoom', 'flash']) {
    reel.scene(`zoomed ${type}`, () => reel.main({ ...zoomed, ...grey, fx: [fx(type)] }))
  }
  reel.scene('everything', () => {
    reel.main({ ...zoomed, ...grey })
    const fxs = { fx: [fx('glitch'), fx('pop')], effects: [{ type: 'vignette', amount: 1 }] }
    const turning = moving({ scale: 0.5, rotateDeg: 0 }, { scale: 0.6, rotateDeg: 8 })
    // Movement, grade, timed effects, look, frame, speed and fade all on one clip: an order of
    // steps that differs from the stage's shows here.
    reel.above({ ...turning, ...warm, ...fxs, frame, speed: 2.1, fadeInMs: 500 }, 'gradient')
  })
}

/** Movement and effects go on over a split. */
function splits(reel: Reel) {
  // Half of an ease-in-out is not an ease-in-out itself, so parts that each eased from their own
  // start would leave the way of the whole clip.
  const eased: Values = {
    keyframes: [
      { atMs: 0, easing: 'ease-in-out', xPct: 50, yPct: 50, scale: 1.2 },
      { atMs: 1000, easing: 'linear', xPct: 40, yPct: 55, scale: 2 },
    ],
  }
  const times = [267, 534, 800] // where frames begin, since an entrance is drawn for that moment
  for (const type of ['snow', 'spotlight', 'glitch', 'zoom']) {
    const cut = () => {
      reel.main({ ...eased, fx: [fx(type)] }, 'gradient')
      // Has to follow the clip it splits.
      reel.splitLast()
    }
    reel.scene(`split with ${type}`, cut, times)
  }
}

// Whatever `differences` reports fails the test, as only an empty object will do.
test.each([
  { name: 'parts of clips that were split', fill: splits },
  { name: 'cuts between clips with looks', fill: mainCuts },
  { name: 'cuts between such clips on upper layers', fill: upperCuts },
  { name: 'effects on moving pictures', fill: zooms },
])('exports look like the stage: $name', async ({ fill }) =>
  expect(await differences(fill, { captured: true })).toEqual({}),
)

/*
 * Compares exports and captures with the stage for what happens to the colours and pixels of a
 * picture: grades, looks, timed effects and weather. The scenes are taken largely from the
 * catalogues of effects, so new entries are compared without further work. Walls of small clips
 * show many variants in one scene, and "sheer" footage tests what each does to parts that can be
 * seen through. The table at the end passes each function to `differences`.
 */
import { expect, test } from 'vitest'
import { FX_EFFECTS } from '../../model/fx/effects'
import { GRADE_DEFAULTS, GRADE_PARAMS } from '../../model/look/grade'
import { LOOK_EFFECTS } from '../../model/look/lookEffects'
import type { ColorGrade } from '../../model/types'
import { differences } from '../testing/compareStage'
import { fx, type Reel } from '../testing/reel'

const linear = { easing: 'linear' } as const

function grades(reel: Reel) {
  // Two grades for each parameter, at -0.8 and 0.8, with the others left at their defaults.
  const all = GRADE_PARAMS.flatMap(key => [-0.8, 0.8].map(value => ({ ...GRADE_DEFAULTS, [key]: value })))
  // A straight line gives each value back unchanged, so green and blue are changed by the master
  // curve alone.
  const straight = [
    { x: 0, y: 0 },
    { x: 1, y: 1 },
  ]
  // The master lifts black to 0.2 and red is turned round. Swapped channels or a missing curve
  // would change the colours plainly.
  const curves = {
    g: straight,
    b: straight,
    master: [
      { x: 0, y: 0.2 },
      { x: 0.5, y: 0.7 },
      { x: 1, y: 1 },
    ],
    r: [
      { x: 0, y: 1 },
      { x: 1, y: 0 },
    ],
  }
  const color = (grade: ColorGrade) => ({ color: grade })
  reel.scene('grades', () => {
    reel.main({ color: { ...GRADE_DEFAULTS, exposure: 0.3, contrast: 0.2, temperature: 0.5 } }, 'gradient')
    reel.wall([...all, { ...GRADE_DEFAULTS, curves }].map(color), 'gradient')
  })
  const ends = [-1, 1]
  // All eight corners of three scales: saturation, temperature and tint each at -1 or 1. With
  // `beyond` that makes nine grades.
  const strongest = ends.flatMap(saturation =>
    ends.flatMap(temperature =>
      ends.map(tint => ({ ...GRADE_DEFAULTS, saturation, temperature, tint, contrast: -0.5 })),
    ),
  )
  // The assistant may go beyond the ends.
  const beyond = { ...GRADE_DEFAULTS, saturation: 4, contrast: -0.8 }
  reel.scene('grades at the ends of their scales', () => {
    reel.main({ color: { ...GRADE_DEFAULTS, saturation: 1, temperature: -1 } }, 'gradient')
    reel.wall([...strongest, beyond].map(color), 'gradient')
  })
  // Exposure and the master curve both brighten the dark. Bars that were graded with the film
  // would no longer be black.
  const lifted = { ...color({ ...GRADE_DEFAULTS, exposure: 0.6, temperature: 0.8, curves }) }
  const zoomed = (xPct: number, scale: number) => ({ transform: { xPct, yPct: 50, scale } })
  reel.scene('black bars beside a grade', () => reel.main(lifted, 'tall'))
  // A picture 1.5 times as wide, with its middle at 75 percent, begins exactly at the left edge:
  // 75 - 75 = 0. The bar on the right falls outside.
  reel.scene('one bar', () => reel.main({ ...lifted, ...zoomed(75, 1.5) }, 'tall'))
  // Four times as wide with its middle at 200 percent, it begins at 0 as well, and the film in its
  // middle lies beyond the right edge.
  reel.scene('nothing but a bar', () => reel.main({ ...lifted, ...zoomed(200, 4) }, 'tall'))
  // At 134 ms the saturation is about -0.73, at 867 about 0.73, so one time is nearly grey and the
  // other strong.
  const keyframes = [
    { atMs: 0, ...linear, grade: { ...GRADE_DEFAULTS, saturation: -1 } },
    { atMs: 1000, ...linear, grade: { ...GRADE_DEFAULTS, saturation: 1, exposure: 0.4 } },
  ]
  reel.scene('a grade with keyframes', () => reel.main({ keyframes }), [134, 867])
}

function looks(reel: Reel) {
  for (const { key } of LOOK_EFFECTS) {
    reel.scene(key, () => reel.main({ effects: [{ type: key, amount: 0.8 }] }, film(key)))
  }
  // The last argument is a tighter limit of 0.02: a faint glow could be missing altogether and
  // still change little of the picture.
  reel.scene('a faint glow', () => reel.main({ effects: [{ type: 'glow', amount: 0.1 }] }), [400], 1, 0.02)
}

function looksOnLayers(reel: Reel) {
  reel.scene('on layers', () => {
    reel.main({}, 'gradient')
    reel.wall(LOOK_EFFECTS.map(({ key }) => ({ effects: [{ type: key, amount: 0.5 }] })))
  })
  reel.scene('on sheer layers', () => {
    reel.main({}, 'gradient')
    const looks = LOOK_EFFECTS.map(({ key }) => ({ effects: [{ type: key, amount: 0.5 }] }))
    reel.wall(looks, 'sheer')
  })
}

/** Grain is the same only where there is room for it above and below. */
const film = (type: string) => (type === 'grain' ? 'gradient' : 'bars')

function effects(reel: Reel) {
  for (const { key, layers } of FX_EFFECTS) {
    // Effects that aren't meant for the main layer are left out here; two of them follow below.
    if (layers.includes('main')) reel.scene(key, () => reel.main({ fx: [fx(key)] }, film(key)))
  }
  const onLayers = FX_EFFECTS.filter(({ layers }) => layers.includes('video'))
  // A clip can carry an effect its layer isn't meant for. Whatever the stage makes of it then, the
  // export has to do the same.
  for (const key of ['slide', 'pop']) {
    reel.scene(`${key}, which is for other layers`, () => reel.main({ fx: [fx(key)] }), [134])
  }
  // Split into two walls so the clips stay large enough to compare. The name holds the first type
  // of each part, which keeps the two scenes apart.
  for (const part of [onLayers.slice(0, 12), onLayers.slice(12)]) {
    const types = part.map(({ key }) => key)
    reel.scene(
      `on layers from ${types[0]}`,
      () => {
        reel.main({}, 'gradient')
        reel.wall(types.map(type => ({ fx: [fx(type)] })))
      },
      [134, 667],
    )
  }
  reel.scene('a glitch of what can be seen through', () => {
    reel.main({}, 'gradient')
    reel.above({ fx: [fx('glitch')], transform: { xPct: 50, yPct: 50, scale: 0.8 } }, 'sheer')
  })
  reel.scene('weather and light on what can be seen through', () => {
    reel.main({}, 'gradient')
    // Light must not fill the parts that can be seen through, nor darkness blacken them, in
    // another way than on the stage.
    const kinds = ['snow', 'rain', 'fog', 'bokeh', 'spotlight', 'flash']
    reel.wall(
      kinds.map(kind => ({ fx: [fx(kind)] })),
      'sheer',
    )
  })
}

/** Weather belongs to what a clip shows: its looks lie over that. */
function looksOverWeather(reel: Reel) {
  for (const type of ['fog', 'spotlight']) {
    const weather = fx(type, { strength: 1 })
    reel.scene(`${type} under looks`, () => {
      // At full strength the duotone leaves only its own two colours, so weather laid over it
      // instead of under it would stand out.
      reel.main({ effects: [{ type: 'duotone', amount: 1 }], fx: [weather] }, 'gradient')
      const place = { transform: { xPct: 75, yPct: 50, scale: 0.4 } }
      // The duotone comes before the weather in this list. Simply following the list would put the
      // weather on top.
      reel.above({ ...place, fx: [fx('duotone', { strength: 1 }), weather] })
    })
  }
}

test.each([
  { name: 'grades', fill: grades },
  { name: 'look effects', fill: looks },
  { name: 'look effects on layers', fill: looksOnLayers },
  { name: 'timed effects', fill: effects },
  { name: 'looks over weather', fill: looksOverWeather },
])('exports look like the stage: $name', async ({ fill }) =>
  expect(await differences(fill, { captured: true })).toEqual({}),
)

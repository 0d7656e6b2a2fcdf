/*
 * Compares exports and captures with the stage for how clips are placed: transitions, frames and
 * borders, keyframes with easings, speeds, and a layer behind the main one. Each function fills a
 * reel with scenes; a scene has a callback that adds its clips and may bring its own times, length
 * and limit. The callbacks often put a gradient on the main layer first, so that edges and
 * see-through parts have something behind them. The table at the end passes each function to
 * `differences`.
 */
import { expect, test } from 'vitest'
import { CLIP_TRANSITIONS } from '../../model/clipTransitions'
import type { EasingName } from '../../model/types'
import { differences } from '../testing/compareStage'
import { fx, inCell, type Reel, type Values } from '../testing/reel'

const linear = { easing: 'linear' } as const
const shadow = { color: '#000', opacity: 0.8, xPct: 3, yPct: 3, blurPct: 2 }
const glow = { color: '#fff', opacity: 0.9, sizePct: 3, spreadPct: 0.5 }
/**
 * The position in this list also decides the row in which `movements` puts an easing.
 */
const EASINGS: EasingName[] = ['linear', 'ease-in', 'ease-out', 'ease-in-out', 'hold', 'custom']

/**
 * Taken from the catalogue, so a transition added there is compared without a change here.
 */
const places = CLIP_TRANSITIONS.map(({ key }) => key)
/** Where frames begin, since a transition is drawn for that moment. */
const THREE_TIMES = [666, 933, 1266]

/** A zoom magnifies the middle of the first picture, which has to be one colour then. */
const filmsOf = (type: string) =>
  type === 'zoom-in' ? (['gradient', 'bars'] as const) : (['bars', 'gradient'] as const)

/**
 * One scene for each transition, filling the whole picture. The cut is at 1000 ms, and the scene
 * lasts two seconds to hold both clips.
 */
function cuts(reel: Reel) {
  for (const type of places) {
    const [first, second] = filmsOf(type)
    const fill = () => {
      reel.main({ transitionAfter: { type, durationMs: 800 } }, first)
      reel.main({ startMs: 1000 }, second)
    }
    reel.scene(type, fill, THREE_TIMES, 2)
  }
}

function cutsAbove(reel: Reel) {
  // Nine fit a grid of three by three. The second part takes all the rest, so more than eighteen
  // transitions would go beyond its ninth cell.
  for (const part of [places.slice(0, 9), places.slice(9)]) {
    const fill = () => {
      reel.main({ durationMs: 2000 }, 'gradient')
      for (const [i, type] of part.entries()) {
        // Each pair needs a layer of its own: all these transitions run at the same time, and each
        // joins two neighbours on one track.
        const layer = reel.layer('video')
        const [first, second] = filmsOf(type)
        reel.above(inCell({ transitionAfter: { type, durationMs: 800 } }, i, 3), first, layer)
        reel.above(inCell({ startMs: 1000 }, i, 3), second, layer)
      }
    }
    reel.scene(`from ${part[0]}`, fill, THREE_TIMES, 2)
  }
}

/** Thin things are a small part of the picture. */
const FINE = 0.06

function frames(reel: Reel) {
  // Two looks for each of three shapes: one with a border, then one without a border but with a
  // shadow and an inner glow.
  const looks = (['circle', 'rounded', 'rect'] as const).flatMap((shape): Values[] => [
    { frame: { shape, borderWidth: 20, borderColor: '#fc0' } },
    {
      frame: { shape, borderWidth: 0, borderColor: '#fc0', effects: { dropShadow: shadow, innerGlow: glow } },
    },
  ])
  // Goes with `looks[2]`, the rounded frame with a border, whose corners and sides have to turn
  // with the picture.
  const turned = { transform: { xPct: 50, yPct: 83, scale: 0.25, rotateDeg: 30 } }
  const wall = () => {
    reel.main({}, 'gradient')
    reel.wall([...looks, { opacity: 0.4 }, { ...turned, ...looks[2] }, { fadeInMs: 900 }])
  }
  reel.scene('frames', wall, [400], 1, FINE)
  // 400 is more than half of the canvas height of 720, so the borders of two opposite sides meet
  // and leave no room for the picture.
  const thick = (['circle', 'rounded', 'rect'] as const).map((shape): Values => ({
    frame: { shape, borderWidth: 400, borderColor: '#fc0' },
  }))
  reel.scene('borders wider than their pictures', () => {
    reel.main({}, 'gradient')
    reel.wall(thick)
  })
  // Radius, width and colour all change. At 400 ms the radius is 5 + 0.4 * 40 = 21 percent and the
  // border 6 + 0.4 * 54 = 27.6 wide.
  const keyframes = [
    { atMs: 0, ...linear, frame: { shape: 'rounded', radiusPct: 5, borderWidth: 6, borderColor: '#f00' } },
    {
      atMs: 1000,
      ...linear,
      frame: { shape: 'rounded', radiusPct: 45, borderWidth: 60, borderColor: '#0f0' },
    },
  ] as const
  const changing = () => {
    reel.main({}, 'gradient')
    reel.above({ keyframes: [...keyframes], transform: { xPct: 50, yPct: 50, scale: 0.7 } })
  }
  reel.scene('a frame with keyframes', changing, [400], 1, FINE)
}

/** Shadows, borders and outlines keep their width while what they belong to grows. */
function growth(reel: Reel) {
  // The scale grows fivefold, from 0.15 to 0.75. A border that grew along would go from 24 to 120,
  // which the comparison would show.
  const keyframes = [
    { atMs: 0, ...linear, xPct: 30, yPct: 40, scale: 0.15, rotateDeg: 0 },
    { atMs: 1000, ...linear, xPct: 60, yPct: 55, scale: 0.75, rotateDeg: 10 },
  ] as const
  const effects = { dropShadow: shadow, innerGlow: glow }
  for (const shape of ['circle', 'rounded'] as const) {
    const frame = { shape, borderWidth: 24, borderColor: '#fc0', effects }
    const fill = () => {
      reel.main({}, 'gradient')
      // The pop ends at 400 ms: at 67 and 200 it adds to the growth, at 534 and 867 the keyframes
      // work alone.
      reel.above({ frame, keyframes: [...keyframes], fx: [fx('pop', {}, 400)] })
    }
    reel.scene(`a growing ${shape} frame with a shadow`, fill, [67, 200, 534, 867])
  }
  reel.scene(
    'a growing shape with an outline that changes its proportions',
    () => {
      reel.main({}, 'gradient')
      const look = { fill: '#206040', strokeColor: '#fff', strokeWidthPct: 3, radiusPct: 10 }
      const [first, last] = keyframes
      // From 40 by 40 to 80 by 50, while the place and the scale move as well. Stretching one
      // drawn picture would give the outline a different width on each side.
      reel.shape('rect', {
        keyframes: [
          { ...first, shape: { ...look, widthPct: 40, heightPct: 40 } },
          { ...last, shape: { ...look, widthPct: 80, heightPct: 50 } },
        ],
      })
    },
    [200, 534, 867],
  )
}

function movements(reel: Reel) {
  const curve = { x1: 0.9, y1: 0, x2: 0.9, y2: 0.2 }
  // Six rows, from 10 to 90 percent of the height in steps of 16, so the easings run side by side.
  // Position, size, angle and opacity all follow the same easing.
  const ways = EASINGS.map((easing, i): Values => ({
    keyframes: [
      { atMs: 0, easing, curve, xPct: 10, yPct: 10 + 16 * i, scale: 0.1, rotateDeg: 0, opacity: 1 },
      { atMs: 1000, ...linear, xPct: 90, yPct: 10 + 16 * i, scale: 0.2, rotateDeg: 80, opacity: 0.4 },
    ],
  }))
  const onTheWay = () => {
    reel.main({}, 'gradient')
    for (const values of ways) reel.above(values)
  }
  reel.scene('ways with easings', onTheWay, [267, 734])

  const zoom = [
    { atMs: 0, easing: 'ease-in-out', xPct: 50, yPct: 50, scale: 1 },
    { atMs: 1000, ...linear, xPct: 30, yPct: 70, scale: 3 },
  ] as const
  reel.scene('a zoom', () => reel.main({ keyframes: [...zoom] }), [267, 734])
  // The zoom has an easing of its own here, `hold`, while the position keeps the shared one. At
  // 734 ms the picture has moved but not grown.
  const ahead = [{ ...zoom[0], eases: { zoom: { easing: 'hold' } } }, zoom[1]] as const
  reel.scene('a zoom that comes later than its position', () => reel.main({ keyframes: [...ahead] }), [734])
  // These keyframes carry volume only, from 1 to 0. They must not take the place of the still
  // transform beside them.
  const quieter = [1, 0].map((volume, i) => ({ atMs: 1000 * i, ...linear, volume }))
  reel.scene('a still zoom over moving sound', () =>
    reel.main({ transform: { xPct: 30, yPct: 60, scale: 1.8 }, keyframes: quieter }),
  )
  // Shapes go on this track in place of a film, so the main layer has to cope with a clip that has
  // no footage.
  const mainId = reel.comp.mainTrack?.id
  reel.scene('a shape on the main layer', () => reel.shape('circle', { trackId: mainId }))
  reel.scene('a still zoom', () => reel.main({ transform: { xPct: 30, yPct: 60, scale: 1.8 } }))
  reel.scene('a tall film', () => reel.main({ opacity: 0.6, fadeInMs: 900 }, 'tall'))
  for (const film of ['squeezed', 'upright'] as const) {
    reel.scene(film, () => {
      reel.main({}, film)
      reel.above({ transform: { xPct: 80, yPct: 70, scale: 0.3 } }, film)
    })
  }
  reel.scene('a tall film, magnified', () =>
    reel.main({ transform: { xPct: 50, yPct: 50, scale: 2 } }, 'tall'),
  )
}

/**
 * Each speed is compared on the main layer and on a small one above it, with the same values. The
 * three times lie near the beginning, the middle and the end, since an error in a curve adds up
 * over the clip.
 */
function speeds(reel: Reel) {
  const points = [
    { atPct: 0, speed: 0.3 },
    { atPct: 50, speed: 4 },
    { atPct: 100, speed: 1 },
  ]
  const speeds: Values[] = [
    { reversed: true },
    { speed: 1.7 },
    { speedCurve: { smooth: false, points } },
    { speedCurve: { smooth: true, points }, reversed: true },
  ]
  for (const [i, values] of speeds.entries()) {
    reel.scene(
      `speed ${i}`,
      () => {
        reel.main(values)
        reel.above(inCell(values, 3, 2))
      },
      [167, 500, 900],
    )
  }
}

/** The main layer lies over the others here, with holes of every kind in it. */
function behind(reel: Reel) {
  const { comp } = reel
  // Made once, before any scene, and used by all of them. Placed after the main track, it lies
  // behind it.
  const back = comp.addTrack('video', { afterTrackId: comp.mainTrack?.id })
  if (!back) throw new Error('no layer')
  const over = (name: string, fill: () => void, atMs?: readonly number[], mostApart?: number) =>
    reel.scene(
      name,
      () => {
        fill()
        // Scenes with times of their own hold a cut and last two seconds, the others one. The clip
        // behind has to last as long, or a hole would show nothing towards the end.
        const seconds = atMs ? 2 : 1
        const place = { transform: { xPct: 50, yPct: 50, scale: 1 }, durationMs: 1000 * seconds }
        reel.above(place, 'gradient', back.id)
      },
      atMs,
      atMs ? 2 : 1,
      mostApart,
    )
  over('covered', () => reel.main())
  over('beside a tall film', () => reel.main({}, 'tall'))
  over('through a faint film', () => reel.main({ opacity: 0.3, fadeInMs: 600 }))
  // Nothing is on the main track, so the layer behind has to show around the small clip as well.
  over('in a gap', () => reel.above({ transform: { xPct: 30, yPct: 30, scale: 0.3 } }))
  over(
    'through black',
    () => {
      reel.main({ transitionAfter: { type: 'fade-black', durationMs: 800 } })
      reel.main({ startMs: 1000 }, 'tall')
    },
    THREE_TIMES,
  )
  for (const type of ['fade', 'wipe-left', 'circle-open', 'circle-close', 'radial', 'pixelize']) {
    // The sides let 20 and 60 percent of the back through. Treating either as opaque during the
    // transition would hide the gradient there.
    const faint = () => {
      reel.main({ opacity: 0.8, transitionAfter: { type, durationMs: 800 } }, 'gradient')
      reel.main({ opacity: 0.4, startMs: 1000 })
    }
    // Through the closing circle the stage also shows a little of the second film, the export does not.
    over(`${type} between faint films`, faint, THREE_TIMES, type === 'circle-close' ? 0.6 : undefined)
  }
}

// What a row holds besides `fill`, such as `canvas`, is passed on as options.
test.each([
  { name: 'cuts', fill: cuts },
  { name: 'cuts on upper layers', fill: cutsAbove },
  // The canvas is larger than the exported picture.
  { name: 'frames', fill: frames, canvas: { width: 1280, height: 720 } },
  { name: 'growth', fill: growth },
  { name: 'movements', fill: movements },
  { name: 'speeds', fill: speeds },
  { name: 'layers behind the main one', fill: behind },
])('exports look like the stage: $name', async ({ fill, ...wanted }) =>
  expect(await differences(fill, { ...wanted, captured: true })).toEqual({}),
)

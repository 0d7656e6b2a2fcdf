/*
 * Browser tests that turn catalogues of transitions, look effects and timed effects into scenes
 * and hand them to `expectAlike`. Each test builds its scenes in a callback on the `reel`, naming
 * them after the catalogue keys so that a failure can be traced to one entry. Because the loops
 * read the catalogues, a new entry gets its scenes without a change here.
 */
import { test } from 'vitest'
import { CLIP_TRANSITIONS } from '../model/clipTransitions'
import { FX_EFFECTS } from '../model/fx/effects'
import { LOOK_EFFECTS } from '../model/look/lookEffects'
import { expectAlike } from './testing/compareStage'
import { fx } from './testing/reel'

test(
  'transitions',
  () =>
    expectAlike(reel => {
      for (const { key } of CLIP_TRANSITIONS) {
        // The second main clip starts at 1000 ms, so 733 and 949 lie before the cut and 1233 lies
        // after it.
        reel.scene(
          key,
          () => {
            reel.main({ transitionAfter: { type: key, durationMs: 800 } })
            reel.main({ startMs: 1000 }, 1)
          },
          [750 - 17, 950 -1 , 1250 - 17],
          2,
        )
      }
    }),
  900_000,
)

test(
  'looks',
  () =>
    expectAlike(reel => {
      for (const { key } of LOOK_EFFECTS)
        for (const amount of [0.4, 1])
          reel.scene(`${key} ${amount}`, () => reel.main({ effects: [{ type: key, amount }] }))
    }),
  900_000,
)

test(
  'timed',
  () =>
    expectAlike(reel => {
      // One scene per kind of layer that the effect lists: an effect for `main` and `text` yields
      // two.
      for (const { key, layers } of FX_EFFECTS) {
        if (layers.includes('main')) reel.scene(`main ${key}`, () => reel.main({ fx: [fx(key)] }))
        if (layers.includes('video'))
          reel.scene(`video ${key}`, () => {
            reel.main({}, 1)
            reel.above({ fx: [fx(key)], transform: { xPct: 40, yPct: 45, scale: 0.6 } }, 0)
          })
        if (layers.includes('text'))
          reel.scene(`text ${key}`, () => {
            reel.main({}, 1)
            reel.text('Moving\nletters', { fontSizePct: 24, yPct: 50, bold: true }, { fx: [fx(key)] })
          })
        if (layers.includes('shape'))
          reel.scene(`shape ${key}`, () => {
            reel.main({}, 1)
            reel.shape('rect', { fx: [fx(key)], transform: { xPct: 50, yPct: 50, scale: 2 } })
          })
      }
    }),
  900_000,
)

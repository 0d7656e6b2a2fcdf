/*
 * Compares four scenes through `expectAlike`: the glitch effect on text and on a circle, and grain
 * on a main clip at two strengths, whose amounts keep the scene names distinct.
 */
import { test } from 'vitest'
import { expectAlike } from './testing/compareStage'
import { fx } from './testing/reel'
test('x', () => expectAlike(reel => {
  reel.scene('g text', () => { reel.main({}, 1); reel.text('Moving\nletters', { fontSizePct: 24, yPct: 50, bold: true }, { fx: [fx('glitch')] }) })
  reel.scene('g shape', () => { reel.main({}, 1); reel.shape('circle', { fx: [fx('glitch')], transform: { xPct: 50, yPct: 50, scale: 2 } }) })
  for (const amount of [0.4, 1]) reel.scene('g grain' + amount, () => reel.main({effects: [{ type: 'grain', amount}]}, 1))
}), 100000)

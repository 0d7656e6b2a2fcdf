/*
 * Checks the wording of an EQ and the rows of an animated layer, using a real composition store.
 */
import { expect, test } from 'vitest'
import { clipOf, compWith } from '../../model/testing/sampleComp'
import { flatEq } from '../../model/sound/eq'
import { withBand } from '../sound/bandEdits'
import { eqSummary, playheadRows } from './playheadRows'

// Cuts come before the strongest band, and overall gain isn't mentioned.
test.each([
  [null, 'Flat'],
  [{ ...flatEq(), gainDb: 6 }, 'Flat'],
  [{ ...withBand(flatEq(), 1000, 3), lowCutHz: 80 }, 'HP 80 · 1k +3.0'],
  [{ ...withBand(flatEq(), 60, -2.5), highCutHz: 14_000 }, 'LP 14k · 60 -2.5'],
])('an EQ in words: %#', (eq, words) => {
  expect(eqSummary(eq)).toBe(words)
})

test('the rows tell what a layer is worth at the playhead and what moves', () => {
  const comp = compWith([{ id: 'V1', startMs: 1000, durationMs: 4000 }])
  comp.addKeyframe('V1', 1000)
  comp.updateKeyframeAt('V1', 1000, { xPct: 20, opacity: 0.5 })
  comp.addKeyframe('V1', 5000)
  comp.updateKeyframeAt('V1', 5000, { xPct: 80, opacity: 0.5 })
  // The playhead is halfway between the keyframes, so x going from 20 to 80 gives 50. Opacity is
  // keyed but equal in both, so its row appears without counting as animated.
  expect(playheadRows(comp, clipOf(comp, 'V1'), 'layer', 3000)).toEqual([
    { label: 'Position', value: '50% , 50%', animated: true },
    { label: 'Size', value: '40%', animated: false },
    { label: 'Rotation', value: '0°', animated: false },
    { label: 'Opacity', value: '50%', animated: false },
  ])
})

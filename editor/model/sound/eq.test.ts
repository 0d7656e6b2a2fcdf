/*
 * Pins down the numbers of the sound model: filter response, blending of two EQs, recognition of
 * presets and the length of a script. Expected values are worked out by hand from the formulas, so
 * a changed constant shows up here. Presets are read through `presetEq`, which hands out copies.
 */
import { expect, test } from 'vitest'
import type { AudioEq } from '../types'
import { eqFreqToX, eqResponseDb, flatEq, isFlatEq, lerpEq, peakingBandDb } from './eq'
import { EQ_PRESETS, matchEqPreset } from './eqPresets'
import { speechDurationMs } from './speechLength'

const presetEq = (key: string) =>
  structuredClone(EQ_PRESETS.find(preset => preset.key === key)?.eq ?? flatEq())

test('the response of bands and cuts', () => {
  expect(peakingBandDb({ hz: 1000, gainDb: 6 }, 1000)).toBeCloseTo(6)
  expect(peakingBandDb({ hz: 1000, gainDb: 6 }, 2000)).toBeCloseTo(1.64, 2)
  // The 80 Hz cut takes 12 · log2(80 / 30) ≈ 16.98 dB of this, the bands the other 1.73.
  expect(eqResponseDb(presetEq('voice'), 30)).toBeCloseTo(-18.71, 2)
  // More than six octaves below the cut would be about −76 dB; the limit stops it at −48.
  expect(eqResponseDb({ ...flatEq(), lowCutHz: 80 }, 1)).toBe(-48)
  expect([10, 1000, 20_000].map(eqFreqToX)).toEqual([0, expect.closeTo(0.548, 3), 1])
})

test('cuts glide between two and switch in the middle when there is one', () => {
  const low = (lowCutHz?: number): AudioEq => ({ ...flatEq(), ...(lowCutHz && { lowCutHz }) })
  expect(lerpEq(low(80), low(320), 0.5).lowCutHz).toBeCloseTo(160)
  expect([0.49, 0.5].map(t => lerpEq(low(80), low(), t).lowCutHz)).toEqual([80, undefined])
  expect(lerpEq(presetEq('bass'), { bands: [] }, 0.5).bands[0]).toEqual({ hz: 60, gainDb: 3 })
})

test('an EQ is recognised as its preset', () => {
  const podcast = (bassDb: number) => {
    const eq = presetEq('podcast')
    return { ...eq, bands: eq.bands.map(band => (band.hz === 60 ? { ...band, gainDb: bassDb } : band)) }
  }
  // The preset has −8 dB here: 0.04 off still matches, 0.1 does not.
  expect([-7.96, -7.9].map(gain => matchEqPreset(podcast(gain)))).toEqual(['podcast', null])
  expect(matchEqPreset(null)).toBe('flat')
  expect(isFlatEq({ ...flatEq(), gainDb: 0.001 })).toBe(false)
})

test('a script takes as long as its words and pauses', () => {
  const line = (text: string, characterId = 'a') => ({ text, characterId, pauseAfterMs: 500 })
  const cast = [{ id: 'a', speed: 2 }]
  // 300 words at double speed, no words, then two words at normal speed because 'gone' is not in
  // the cast.
  expect(speechDurationMs([line('word '.repeat(300)), line(''), line('one two', 'gone')], cast)).toBe(
    60_000 + 800 + 1500,
  )
})

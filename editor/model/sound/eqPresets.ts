/*
 * Ready-made EQs, and the way back from an EQ to the preset it came from. Each preset is built on
 * `EQ_BANDS`, which lets `matchEqPreset` compare band by band. Since an EQ carries no preset key,
 * the match rests on its values alone.
 */
import type { AudioEq } from '../types'
import { bandGainDb, EQ_BANDS, isFlatEq } from './eq'

export interface EqPreset {
  key: string
  label: string
  hint: string
  eq: AudioEq
}

/**
 * Gains belong to `EQ_BANDS` by position; missing ones are 0, which is why 'flat' can pass an
 * empty list.
 */
const preset = (
  key: string,
  label: string,
  hint: string,
  gains: number[],
  cuts: Pick<AudioEq, 'lowCutHz' | 'highCutHz'> = {},
): EqPreset => ({
  key,
  label,
  hint,
  eq: { bands: EQ_BANDS.map(({ hz }, i) => ({ hz, gainDb: gains[i] ?? 0 })), ...cuts },
})

export const EQ_PRESETS: readonly EqPreset[] = [
  preset('flat', 'Original', 'No change', []),
  preset('voice', 'Voice', 'Clears rumble, lifts clarity for speech', [-6, -2, -1.5, 1.5, 3.5, 2.5, 1], {
    lowCutHz: 80,
  }),
  preset('warm', 'Warm', 'Fuller low-mids, softer top', [2, 3, 1, 0, -1.5, -2.5, -2]),
  preset('bright', 'Bright', 'Opens up the top end', [-1, -1, 0, 1, 2.5, 4, 4]),
  preset('bass', 'More bass', 'Weight underneath, for music', [6, 4, 0.5, 0, 0, 0.5, 1]),
  preset('music', 'Music', 'Gentle smile curve', [3, 1.5, -1, -1.5, 0.5, 2.5, 3]),
  preset('podcast', 'Podcast', 'Tight, close and even', [-8, -1, -2, 1, 2.5, 1.5, -1], {
    lowCutHz: 90,
    highCutHz: 14_000,
  }),
  preset('phone', 'Old radio', 'Narrow and lo-fi, on purpose', [-12, -6, 3, 5, 4, -6, -12], {
    lowCutHz: 300,
    highCutHz: 3400,
  }),
]

/** The key of the preset that an EQ equals, or null. The output gain does not count. */
export function matchEqPreset(eq: AudioEq | null | undefined): string | null {
  if (!eq || isFlatEq(eq)) return 'flat'
  // 'flat' is skipped because the output gain is not compared: level bands with 3 dB of gain would
  // otherwise pass as 'flat', though `isFlatEq` has just denied it. Band gains may differ by less
  // than 0.05 dB, while cuts must be equal, a missing one counting as 0.
  const match = EQ_PRESETS.find(
    ({ key, eq: wanted }) =>
      key !== 'flat' &&
      wanted.bands.every(band => Math.abs(bandGainDb(eq, band.hz) - band.gainDb) < 0.05) &&
      (eq.lowCutHz ?? 0) === (wanted.lowCutHz ?? 0) &&
      (eq.highCutHz ?? 0) === (wanted.highCutHz ?? 0),
  )
  return match?.key ?? null
}

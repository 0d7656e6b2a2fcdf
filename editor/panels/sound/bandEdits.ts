import { bandGainDb, EQ_BANDS } from '../../model/sound/eq'
import type { AudioEq } from '../../model/types'

export const isBandSet = (gainDb: number) => Math.abs(gainDb) > 0.05

/** The standard bands, with one of them set. Bands at other frequencies and widths of their own are left out. */
export function withBand(eq: AudioEq, hz: number, gainDb: number): AudioEq {
  return {
    ...eq,
    bands: EQ_BANDS.map(band => ({
      hz: band.hz,
      gainDb: band.hz === hz ? gainDb : bandGainDb(eq, band.hz),
    })),
  }
}

/** With a cut at that frequency, or without it. */
export function withCut(eq: AudioEq, key: 'lowCutHz' | 'highCutHz', hz: number | null): AudioEq {
  const { [key]: _old, ...rest } = eq
  return hz === null ? rest : { ...rest, [key]: hz }
}

/*
 * Renders tones through the chain offline and compares their level, in decibels, with the curve
 * the editor computes and with the export's filters.
 */
import { expect, test } from 'vitest'
import { eqResponseDb } from '../../model/sound/eq'
import type { AudioEq } from '../../model/types'
import { createSoundChain, eqGainFactor, setChainEq } from './soundChain'
import { levelOf, SAMPLE_RATE, tone } from './testing/listening'

/**
 * Gives the change against the tone's own 0.2, so 0 means untouched. The equaliser's overall gain
 * has to be set on `clipGain` here, as `setChainEq` leaves it out: -6 dB becomes a factor of 0.5.
 */
async function levelThrough(eq: AudioEq | null, hz: number): Promise<number> {
  const context = new OfflineAudioContext(1, SAMPLE_RATE, SAMPLE_RATE)
  const buffer = context.createBuffer(1, SAMPLE_RATE, SAMPLE_RATE)
  const samples = Float32Array.from({ length: SAMPLE_RATE }, (_, i) => tone(hz)(i / SAMPLE_RATE))
  buffer.copyToChannel(samples, 0)
  const source = new AudioBufferSourceNode(context, { buffer })
  const chain = createSoundChain(context, source, context.destination)
  setChainEq(chain, eq)
  chain.clipGain.gain.value = eqGainFactor(eq)
  source.start()
  const heard = (await context.startRendering()).getChannelData(0)
  // Only the second half counts, after the filters have settled.
  const settled = [...heard.slice(SAMPLE_RATE / 2)]
  return 20 * Math.log10(levelOf(settled, hz) / 0.2)
}

const shaped: AudioEq = {
  bands: [
    { hz: 150, gainDb: 9 },
    { hz: 2400, gainDb: -12 },
  ],
  gainDb: -6,
}

// With 0 digits, `toBeCloseTo` allows a difference of less than half a decibel.
test.each([60, 150, 400, 1000, 2400, 6000])('the bands sound as their curve shows, %i Hz', async hz => {
  expect(await levelThrough(shaped, hz)).toBeCloseTo(eqResponseDb(shaped, hz), 0)
})

// What FFmpeg's highpass and lowpass filters do, which the export uses.
test.each([
  { hz: 100, db: -12.3 },
  { hz: 200, db: -3 },
  { hz: 1000, db: 0 },
  { hz: 5000, db: -3 },
])('the cuts fall off as in the export, $hz Hz', async ({ hz, db }) => {
  expect(await levelThrough({ bands: [], lowCutHz: 200, highCutHz: 5000 }, hz)).toBeCloseTo(db, 0)
})

// A band of 0.005 dB is too small to move a filter's gain, whose tolerance is 0.01.
test('a flat equaliser changes nothing', async () => {
  expect(await levelThrough({ bands: [{ hz: 1000, gainDb: 0.005 }] }, 1000)).toBeCloseTo(0, 1)
})

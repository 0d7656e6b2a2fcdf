import { bandGainDb, EQ_BAND_Q, EQ_BANDS, isFlatEq } from '../../model/sound/eq'
import type { AudioEq } from '../../model/types'

const LOWEST_HZ = 20
const HIGHEST_HZ = 20_000

/** The cuts of the export fall off without a bump at their corner; in decibels, as these filters take it. */
const CUT_Q_DB = 20 * Math.log10(Math.SQRT1_2)

/** Equaliser and level of one media element. */
export interface SoundChain {
  highPass: BiquadFilterNode
  bands: BiquadFilterNode[]
  lowPass: BiquadFilterNode
  clipGain: GainNode
}

export function createSoundChain(
  context: BaseAudioContext,
  source: AudioNode,
  output: AudioNode,
): SoundChain {
  const filter = (type: BiquadFilterType, frequency: number, Q: number) =>
    new BiquadFilterNode(context, { type, frequency, Q })
  const highPass = filter('highpass', LOWEST_HZ, CUT_Q_DB)
  // Browsers make stereo of 5.1, but of 7.1 they would leave out all but two channels, and with them the voices.
  highPass.channelCount = 6
  highPass.channelCountMode = 'clamped-max'
  const bands = EQ_BANDS.map(({ hz }) => filter('peaking', hz, EQ_BAND_Q))
  const lowPass = filter('lowpass', HIGHEST_HZ, CUT_Q_DB)
  const clipGain = new GainNode(context)
  const nodes = [highPass, ...bands, lowPass, clipGain, output]
  nodes.reduce((from, to) => from.connect(to), source)
  return { highPass, bands, lowPass, clipGain }
}

function setIfChanged(param: AudioParam, value: number, tolerance: number) {
  if (Math.abs(param.value - value) > tolerance) param.value = value
}

/** Sets the filters; the overall gain of an equaliser goes into the level instead. */
export function setChainEq({ highPass, bands, lowPass }: SoundChain, wanted: AudioEq | null) {
  const eq = wanted && !isFlatEq(wanted) ? wanted : null
  setIfChanged(highPass.frequency, eq?.lowCutHz || LOWEST_HZ, 0.5)
  setIfChanged(lowPass.frequency, eq?.highCutHz || HIGHEST_HZ, 0.5)
  for (const [i, { hz }] of EQ_BANDS.entries()) {
    const band = bands[i]
    if (band) setIfChanged(band.gain, eq ? bandGainDb(eq, hz) : 0, 0.01)
  }
}

export function eqGainFactor(eq: AudioEq | null): number {
  return eq?.gainDb ? 10 ** (eq.gainDb / 20) : 1
}

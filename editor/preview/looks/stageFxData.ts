import type { FxCanvasState } from '../../model/fx/states'
import type { CompositionStore } from '../../model/store'
import { loadNoiseImage } from '../../render/drawing/noiseField'
import { encodeStageFx } from '../../render/drawing/stageFx'

/** Tells captures which effects run on a title or shape, and has them find the pattern that they need. */
export function stageFxData({ composition }: CompositionStore, states: readonly FxCanvasState[]): string {
  const { width, height } = composition
  loadNoiseImage(width, height)
  return encodeStageFx(states, width, height)
}

import type { FxCanvasState } from '../../model/fx/states'
import type { CompositionStore } from '../../model/store'
import { loadNoiseImage } from '../../render/drawing/noiseField'
import { encodeStageFx } from '../../render/drawing/stageFx'
import { textFxFilter, type TextBox } from '../filters/textFxFilter'
import type { FrameContext } from './frameContext'

/** Tells captures which effects run on a title or shape, and has them find the pattern that they need. */
export function stageFxData({ composition }: CompositionStore, states: readonly FxCanvasState[]): string {
  const { width, height } = composition
  loadNoiseImage(width, height)
  return encodeStageFx(states, width, height)
}

/** The same effects as a filter for the stage; null when none draws anything. */
export function stageFxFilter(
  { comp, stage, filterId }: FrameContext,
  clipId: string,
  states: readonly FxCanvasState[],
  box: Pick<TextBox, 'x' | 'y' | 'w' | 'h'>,
) {
  return textFxFilter(filterId('epvtfx', clipId), states, {
    ...box,
    stageW: stage.width,
    stageH: stage.height,
    stageScale: stage.width / Math.max(1, comp.composition.width),
  })
}

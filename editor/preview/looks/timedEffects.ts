/*
 * Sorts the timed effects that run on a clip at this moment into weather, which is handed on as
 * data, and looks and glitch, which become SVG filters. Filters without markup are left out, so
 * the list holds just those that are to be applied.
 */
import { isAtmosFx } from '../../model/fx/catalog'
import { presenceFxStates, type FxPresenceState } from '../../model/fx/states'
import { duotoneColors } from '../../model/look/lookEffects'
import type { EditorClip, LookEffect } from '../../model/types'
import { glitchFilter } from '../filters/glitchFilter'
import { lookFilter, type EffectArea } from '../filters/lookFilter'
import type { AtmosLayerState, PreviewFilter } from '../stageContract'
import type { FrameContext } from './frameContext'

/**
 * The level at this moment serves as the effect's amount; duotone also needs its two colours.
 */
function lookEffectOf({ span, level, params }: FxPresenceState): LookEffect {
  const effect = { type: span.type, amount: level }
  return span.type === 'duotone' ? { ...effect, colors: duotoneColors(params) } : effect
}

/** Weather, and the filters of the other effects that run on a picture at this moment. */
export function timedEffects(
  context: FrameContext,
  clip: EditorClip,
  area: EffectArea,
): { weather: AtmosLayerState[]; filters: PreviewFilter[] } {
  const weather: AtmosLayerState[] = []
  const looks: LookEffect[] = []
  let glitch: FxPresenceState | undefined
  // Looks are gathered for one common filter, while of several glitches the first one wins.
  for (const state of presenceFxStates(clip, context.timeMs - clip.startMs)) {
    const { type } = state.span
    if (isAtmosFx(type)) weather.push({ type, level: state.level, clockMs: state.clockMs })
    else if (type === 'glitch') glitch ??= state
    else looks.push(lookEffectOf(state))
  }

  const filters: PreviewFilter[] = []
  const looksId = context.filterId('epvfxs', clip.id)
  const markup = lookFilter(looksId, null, looks, area)
  if (markup) filters.push({ id: looksId, markup })
  // The glitch is added after the looks, so it displaces a picture that is already graded by them.
  if (glitch) {
    const id = context.filterId('epvfxg', clip.id)
    filters.push({ id, markup: glitchFilter(id, glitch.level, glitch.clockMs, area.width, area.height) })
  }
  return { weather, filters }
}

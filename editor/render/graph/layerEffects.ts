import { fxSpansOfMode, isAtmosFx } from '../../model/fx/catalog'
import { fxWindow, presenceLevelExpr } from '../../model/fx/levels'
import { fxStrength } from '../../model/fx/span'
import { activeLookEffects, duotoneColors } from '../../model/look/lookEffects'
import { clamp } from '../../model/numbers'
import type { FxSpan, LookEffect } from '../../model/types'
import { layerTime, openMask, type ChunkContext, type Layer } from './chunkContext'
import { duringSpan } from './duringSpan'
import { glitchFootage } from './glitch'
import { greyLevels } from './levels'
import { lookEffectFilter } from './lookEffects'
import { spotlightStage, weatherStage } from './weather'

/** Puts a clip's effects on its picture, in the order of the stage: looks lie over weather, and a glitch shoves all. */
export function applyLayerEffects(context: ChunkContext, layer: Layer): Layer {
  const spans = fxSpansOfMode(layer.clip, 'presence')
  const timed = (isMeant: (type: string) => boolean) =>
    spans
      .filter(({ type }) => isMeant(type))
      // All of its time: a transition shows a clip before its start and after its end.
      .map(
        span => (under: Layer) =>
          duringSpan(context, under, fxWindow(span), part => timedEffect(context, part, span)),
      )
  const steps = [
    ...timed(isAtmosFx),
    ...activeLookEffects(layer.clip).map(
      effect => (under: Layer) => lookEffectFilter(context, under, effect),
    ),
    ...timed(type => !isAtmosFx(type) && type !== 'glitch'),
    ...timed(type => type === 'glitch'),
  ]
  return steps.reduce((result, step) => step(result), layer)
}

function timedEffect(context: ChunkContext, layer: Layer, span: FxSpan): Layer {
  const { type, params } = span
  const strength = fxStrength(span)
  const level = presenceLevelExpr(span, layerTime(context, layer))
  if (isAtmosFx(type)) {
    return type === 'spotlight'
      ? spotlightStage(context, layer, span, level)
      : weatherStage(context, layer, span, type, level)
  }
  if (type === 'glitch') return glitchFootage(context, layer, span)

  const effect: LookEffect = {
    type,
    amount: clamp(strength, 0, 1),
    ...(type === 'duotone' && { colors: duotoneColors(params) }),
  }
  const [untouched, copy] = context.graph.split(layer.stream)
  const changed = lookEffectFilter(context, { ...layer, stream: copy }, effect)
  return { ...layer, stream: mixed(context, layer, untouched, changed.stream, level) }
}

/** Lets an effect come and go: its result lies over the untouched picture, as opaque as the level says. */
function mixed(context: ChunkContext, layer: Layer, under: string, over: string, level: string): string {
  const { graph } = context
  const { w, h, frames } = layer
  const mask = graph.chain(openMask(context, w, h, frames), [greyLevels(level)])
  return graph.chain([under, graph.chain([over, mask], ['alphamerge'])], ['overlay=shortest=1'])
}

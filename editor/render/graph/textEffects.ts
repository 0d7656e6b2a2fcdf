/*
 * Builds the filter chains for effects on a title or shape. `applyTextEffects` runs through the
 * clip's spans in order and feeds each the layer the one before it returned, with `reachOf`
 * deciding over what stretch of time an effect is applied. The effects split the stream so that
 * colour and transparency can be treated apart, and return a copy of the layer with only its
 * stream replaced, so its size and timing carry on.
 */
import { isCanvasFx, type CanvasFxKind } from '../../model/fx/catalog'
import {
  easedProgressExpr,
  fxWindow,
  linearProgressExpr,
  presenceLevelExpr,
  rampLevelExpr,
} from '../../model/fx/levels'
import { fxDirection, fxStrength } from '../../model/fx/span'
import { clamp, num } from '../../model/numbers'
import type { FxSpan } from '../../model/types'
import type { OverlayPatch } from '../overlayPatch'
import { clipTime, layerTime, plain, repeated, type ChunkContext, type Layer } from './chunkContext'
import { FROM_RGBA, TO_RGB, TO_RGBA, TO_YUV, UNWEIGHED, WEIGHED } from './colourSpace'
import { duringSpan } from './duringSpan'
import { glitchPicture } from './glitch'
import { greyLevels, pictureLevels } from './levels'
import { NOISE_KEY } from './patterns'

/** Effects on the letters of a title, or on a shape. Pictures come and go as 4:2:0 with transparency. */
const effects: Readonly<
  Record<CanvasFxKind, (context: ChunkContext, layer: Layer, span: FxSpan, patch: OverlayPatch) => Layer>
> = {
  dissolve,
  // The blur works on the layer already dissolved, so the crumbled edges soften as well.
  smoke: (context, layer, span, patch) => blurAway(context, dissolve(context, layer, span, patch), span),
  shine,
  glitch: glitchPicture,
  neon,
}

export function applyTextEffects(context: ChunkContext, layer: Layer, patch: OverlayPatch): Layer {
  let result = layer
  for (const span of layer.clip.fx ?? []) {
    const { type } = span
    // Spans of other types are skipped, and a clip without any gets its layer back as it was.
    if (isCanvasFx(type))
      result = duringSpan(context, result, reachOf(span), part => effects[type](context, part, span, patch))
  }
  return result
}

/** An entrance also hides what lies before it, and an exit what comes after. */
function reachOf(span: FxSpan): { startMs: number; endMs: number } {
  const window = fxWindow(span)
  if (span.type === 'shine' || span.type === 'glitch') return window
  // Outside its window a shine or glitch leaves the picture alone, but a dissolve has to keep it
  // hidden. Neon is treated as an entrance whatever its direction says.
  return fxDirection(span) === 'out' && span.type !== 'neon'
    ? { ...window, endMs: Infinity }
    : { ...window, startMs: -Infinity }
}

/** Crumbles a picture along a cloudy pattern that stands still in the frame; smoke goes from the top down. */
function dissolve(context: ChunkContext, layer: Layer, span: FxSpan, patch: OverlayPatch): Layer {
  const { graph, sources, width, height } = context
  const gone = `(1-${rampLevelExpr(span, layerTime(context, layer))})`
  const hardness = num(3 + 9 * fxStrength(span), 3)
  const [w, h] = [Math.min(layer.w, width), Math.min(layer.h, height)]
  // The cut-out must lie inside the pattern, so a title 41 wide at x = 300 in a frame of 320 takes
  // its piece from 279.
  const x = clamp(patch.x, 0, width - w)
  const y = clamp(patch.y, 0, height - h)
  const noise = graph.still(sources.pattern(NOISE_KEY))
  // The threshold runs from -0.25 to 1.25, past both ends of the grey scale, so the mask is fully
  // white at the start and fully black at the end. At the lowest hardness, 3, the darkest pixel
  // with nothing gone reaches 3 × (0.75 - 0.5) + 0.5 = 1.25 and is clipped to white.
  const mask = graph.chain(noise, [
    'format=gray',
    `crop=${num(w)}:${num(h)}:${num(x)}:${num(y)}`,
    `scale=${num(layer.w)}:${num(layer.h)}`,
    span.type === 'smoke' && `geq=lum='clip(lum(X,Y)+255*(0.225-0.45*Y/H),0,255)'`,
    'setsar=1',
    repeated(context, layer.frames),
    // First the threshold is moved to the middle, then the contrast is raised around it.
    `eq=brightness='0.5-(${gone}*1.5-0.25)':gamma=1.0001:eval=frame`,
    `eq=contrast=${hardness}:gamma=1.0001`,
  ])
  const [color, copy] = graph.split(layer.stream)
  // Multiplying keeps what was transparent before transparent.
  const alpha = graph.chain([graph.chain(copy, ['alphaextract']), mask], ['blend=all_mode=multiply'])
  return { ...layer, stream: graph.chain([color, alpha], ['alphamerge']) }
}

function blurAway(context: ChunkContext, layer: Layer, span: FxSpan): Layer {
  const { graph } = context
  // `blend` names its time `T`, so the ramp is written in that variable here.
  const gone = `(1-${rampLevelExpr(span, clipTime(context.grid, layer.clip, layer.first, 'T'))})`
  const sigma = num(Math.max(2, 0.06 * layer.h) * fxStrength(span), 2)
  // Colours are weighed by their transparency, else the black of empty pixels would creep into the letters.
  const [sharp, copy] = graph.split(graph.chain(layer.stream, [TO_RGBA, WEIGHED]))
  const mix = `blend=all_expr='A+(B-A)*${gone}'`
  const mixed = graph.chain([sharp, graph.chain(copy, [`gblur=sigma=${sigma}`])], [mix])
  return { ...layer, stream: graph.chain(mixed, [UNWEIGHED, FROM_RGBA]) }
}

/** A band of light that crosses the picture once. */
function shine(context: ChunkContext, layer: Layer, span: FxSpan): Layer {
  const { graph } = context
  const { w, h, frames } = layer
  const time = layerTime(context, layer)
  const half = Math.max(8, 0.16 * w)
  // The centre runs from `half` before the left edge to `half` past the right one: for a width of
  // 100, from -16 to 116.
  const centre = `(${linearProgressExpr(span, time)}*${num(w + 2 * half, 2)}-${num(half, 2)})`
  const drawnAt = num(w + half, 2)
  // The band is drawn once, on a strip over twice as wide, and moves because the crop slides along
  // it. For a width of 100 the peak is at 116 and the offset falls from 132 to 0, so at most 232
  // of the 234 columns are needed.
  const band = graph.chain(
    [],
    [
      plain(context, 'black', Math.ceil(2 * w + 2 * half) + 2, h, 1),
      'format=gray',
      `geq=lum='255*exp(-pow((X-${drawnAt})/${num(half, 2)},2))'`,
      repeated(context, frames),
      `crop=${num(w)}:${num(h)}:'${drawnAt}-${centre}':0`,
      greyLevels(`${num(fxStrength(span), 4)}*${presenceLevelExpr(span, time)}`),
      'format=gbrp',
    ],
  )
  const [picture, copy] = graph.split(layer.stream)
  const alpha = graph.chain(copy, ['alphaextract'])
  const color = graph.chain(picture, ['format=yuv420p', TO_RGB])
  const lit = graph.chain([color, band], ['blend=all_mode=addition', TO_YUV])
  return { ...layer, stream: graph.chain([lit, alpha], ['alphamerge']) }
}

/** A tube that flickers on, always at the same moments. */
function neon(context: ChunkContext, layer: Layer, span: FxSpan): Layer {
  const { graph } = context
  const strength = num(fxStrength(span), 4)
  // The params are left out, so nothing set there can alter the progress.
  const p = easedProgressExpr({ ...span, params: {} }, layerTime(context, layer))
  const early = `(0.12+0.88*gt(sin(46*${p}),0.35))`
  const late = `(0.55+0.45*gt(sin(22*${p}),-0.2))`
  const flicker = `if(gte(${p},1),1,if(lt(${p},0.55),${early},${late}))`
  // Strength sets how deep the flicker goes: at p = 0 the flicker is 0.12, giving a gain of 0.12
  // at strength 1 and 0.56 at 0.5. From p = 1 on the gain is 1.
  const gain = `(1-${strength}+${strength}*${flicker})`
  const [picture, copy] = graph.split(layer.stream)
  const alpha = graph.chain(copy, ['alphaextract', greyLevels(gain)])
  const color = graph.chain(picture, ['format=yuv420p', pictureLevels({ gain })])
  return { ...layer, stream: graph.chain([color, alpha], ['alphamerge']) }
}

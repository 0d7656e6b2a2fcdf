import { fxClockExpr, presenceLevelExpr } from '../../model/fx/levels'
import { fxStrength } from '../../model/fx/span'
import { num } from '../../model/numbers'
import type { FxSpan } from '../../model/types'
import { clipTime, plain, type ChunkContext, type Layer } from './chunkContext'
import { FROM_RGBA, MERGED_UNWEIGHED, TO_RGB, TO_RGBA, TO_YUV, WEIGHED } from './colourSpace'

interface GlitchReach {
  /** Height of the strips that jump. */
  bandPx: number
  /** How far they jump and how far the colours part; expressions of "T". */
  shiftPx: string
  splitPx: string
}

/**
 * Shoves strips of a picture sideways and parts their colours. Each plane of the picture is displaced by the same
 * plane of a small map that is worked out for each frame.
 */
function displaced(
  context: ChunkContext,
  layer: Layer,
  clock: string,
  { bandPx, shiftPx, splitPx }: GlitchReach,
): string {
  const { graph } = context
  const { w, h, frames } = layer
  const bands = Math.ceil(h / bandPx)
  const jump = `(${shiftPx})*sin(Y*12.9898+floor((${clock})*18)*4.1414)`
  const split = `(${splitPx})`
  const plane = (name: string, shift: string) => `${name}='clip(128+${shift},0,255)'`
  const planes = [plane('r', `${jump}+${split}`), plane('g', jump), plane('b', `${jump}-${split}`)]
  const map = graph.chain(
    [],
    [
      plain(context, 'gray', 16, bands, frames),
      'format=gbrp',
      `geq=${planes.join(':')}`,
      `scale=${num(w)}:${num(Math.ceil(bands * bandPx))}:flags=neighbor`,
      `crop=${num(w)}:${num(h)}:0:0:exact=1`,
      'format=gbrp',
    ],
  )
  const level = graph.chain([], [plain(context, 'gray', w, h, frames), 'format=gbrp'])
  return graph.chain([layer.stream, map, level], ['displace=edge=smear'])
}

/** Level and clock of an effect. The map's own expressions call the time "T". */
function levelOf({ grid }: ChunkContext, { clip, first }: Layer, span: FxSpan) {
  const time = clipTime(grid, clip, first, 'T')
  const strength = fxStrength(span)
  return {
    strength,
    level: `${num(strength, 4)}*${presenceLevelExpr(span, time)}`,
    clock: fxClockExpr(span, time),
  }
}

export function glitchFootage(context: ChunkContext, layer: Layer, span: FxSpan): Layer {
  const { graph } = context
  const { w, h } = layer
  const { level, clock } = levelOf(context, layer, span)
  const reach = {
    bandPx: Math.max(4, h / 24),
    shiftPx: `${num(0.03 * w, 2)}*${level}`,
    splitPx: `${num(0.006 * w, 2)}*${level}`,
  }
  const rgb = { ...layer, stream: graph.chain(layer.stream, [TO_RGB]) }
  return { ...layer, stream: graph.chain(displaced(context, rgb, clock, reach), [TO_YUV]) }
}

/** The same for a picture with transparency, whose strips are coarser and jump further. */
export function glitchPicture(context: ChunkContext, layer: Layer, span: FxSpan): Layer {
  const { graph } = context
  const { w, h } = layer
  const { strength, level, clock } = levelOf(context, layer, span)
  const reach = {
    bandPx: Math.max(3, h / 9),
    shiftPx: `${num(0.06 * w * strength, 2)}*${level}`,
    splitPx: `${num(Math.max(1, 0.01 * w * strength), 2)}*${level}`,
  }
  // Colours are weighed by their transparency, so that each takes its own outline along.
  const [picture, copy] = graph.split(graph.chain(layer.stream, [TO_RGBA]))
  const color = graph.chain(picture, [WEIGHED, 'format=gbrp'])
  const alpha = graph.chain(copy, ['alphaextract', 'format=gbrp'])
  const merged = graph.chain(
    [
      displaced(context, { ...layer, stream: color }, clock, reach),
      strongest(context, displaced(context, { ...layer, stream: alpha }, clock, reach)),
    ],
    ['alphamerge', MERGED_UNWEIGHED, FROM_RGBA],
  )
  return { ...layer, stream: merged }
}

/** The largest of the three colours, as a grey picture. */
function strongest({ graph }: ChunkContext, stream: string): string {
  const alone = ['1:0:0', '0:1:0', '0:0:1'].map(only => `colorchannelmixer=${[only, only, only].join(':0:')}`)
  const largest = graph
    .copies(stream, 3)
    .map((copy, i) => graph.chain(copy, [alone[i]]))
    .reduce((a, b) => graph.chain([a, b], ['blend=all_mode=lighten']))
  return graph.chain(largest, ['format=gray'])
}

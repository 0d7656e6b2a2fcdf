/*
 * Checks a composition, then lays it out on whole frames and gathers the chunks, the sound and the
 * media lists that a render needs. The checks come first and end the work early with reasons;
 * `planOf` runs once none are left. The graph builders share one context, whose lists of sources
 * and colour tables start empty and go into the plan after the chunks and the sound are built. A
 * chunk that opens too many inputs is split in time and built again.
 */
import type { RenderAspect, RenderChunk, RenderPlan } from '../../../bridge/renderPlan'
import { ASPECT_PRESETS } from '../../model/aspects'
import { clamp, even } from '../../model/numbers'
import { machineProfile, videoBitrateFor } from '../../model/renderBudget'
import type { EditorComposition } from '../../model/types'
import { buildChunkGraph } from '../graph/chunkGraph'
import type { PlanContext } from '../graph/chunkContext'
import { buildAudioGraph } from '../sound/audioGraph'
import { chunkSpans, middleOf, renderedSpan, safeFrames, type FrameSpan, type IsSafe } from './boundaries'
import { FrameGrid } from './frameGrid'
import { chunkInputBudget } from './inputBudget'
import { planLayers, type PlanLayers } from './layers'
import { mainSegments, type MainSegment } from './mainSegments'
import { LutList, SourceList } from './planParts'
import type { RenderPlanOptions, RenderPlanOutcome } from './planOptions'
import { refusals, UNREADABLE } from './refusals'

/**
 * Bounds the recursion of `chunksOf`: eight levels give at most 256 chunks from one stretch, even
 * if the inputs never come under the budget.
 */
const MOST_HALVINGS = 8

/**
 * Zero or NaN takes the standard size; other sizes go to the nearest even number, halves upwards:
 * 853 becomes 854.
 */
const evenSize = (size: number, standard: number) => 2 * Math.round((size || standard) / 2)

/** The size of the exported picture: even, as every encoder wants it. */
export function outputSize({ width, height }: Pick<EditorComposition, 'width' | 'height'>) {
  return { width: evenSize(width, 1920), height: evenSize(height, 1080) }
}

/**
 * Turns a composition into the plan of its export, or says why this device can't export it. The same input
 * always gives the same plan.
 */
export function compileRenderPlan(
  composition: EditorComposition | null,
  options: RenderPlanOptions = {},
): RenderPlanOutcome {
  if (!composition?.clips.length) return { plan: null, reasons: ['This project is empty'] }
  // A missing or zero rate becomes 30. The second fallback catches rates such as 0.4, which round
  // to zero. 29.97 becomes 30, and 120 is held at 60.
  const fps = clamp(Math.round(composition.fps || 30) || 30, 12, 60)
  const layers = planLayers(composition)
  const reasons = refusals(layers, { ...outputSize(composition), fps }, options)
  if (reasons.length > 0) return { plan: null, reasons }
  if (options.audioOnly && options.excludeAudio) {
    return { plan: null, reasons: ['A silent, audio-only export is nothing at all'] }
  }
  if (options.range && isEmptyRange(options.range, layers.endMs)) {
    return { plan: null, reasons: ['An empty part of the video'] }
  }
  try {
    return { plan: planOf(composition, layers, fps, options), reasons: [] }
  } catch (error) {
    // Projects come from anywhere; a value of the wrong type stops here instead of reaching a filter.
    if (error instanceof TypeError) return { plan: null, reasons: [UNREADABLE] }
    // Other errors go on to the caller, such as the one that `SourceList.footage` throws for a
    // clip without an address.
    throw error
  }
}

/**
 * The end is first cut to that of the timeline, so 9000 to 12000 in a project of 8000 ms is empty:
 * 8000 <= 9000.
 */
const isEmptyRange = ({ fromMs, toMs }: { fromMs: number; toMs: number }, endMs: number) =>
  Math.min(toMs, endMs) <= fromMs

function planOf(
  composition: EditorComposition,
  layers: PlanLayers,
  fps: number,
  options: RenderPlanOptions,
): RenderPlan {
  const { width, height } = outputSize(composition)
  const grid = new FrameGrid(fps)
  const segments = mainSegments(layers.main, layers.endMs)
  const isSafe = safeFrames(layers, segments, grid)
  // The timeline counts as at least one frame long. An end at 10 ms and 30 fps would otherwise
  // round to frame 0 and leave nothing to render.
  const span = renderedSpan(options.range, Math.max(1, grid.frameAt(layers.endMs)), grid, isSafe)
  // `SourceList` hands out places in its list, so one list has to serve all chunks and the sound
  // for those numbers to hold across the plan.
  const sources = new SourceList(options)
  const luts = new LutList()
  const context: PlanContext = { width, height, grid, options, sources, luts, crossings: layers.crossings }

  const chunks = options.audioOnly
    ? []
    : chunkSpans(span, fps, isSafe).flatMap(part => chunksOf(context, part, isSafe, segments, layers))
  const audio = options.excludeAudio ? null : buildAudioGraph(context, span, segments, layers)
  const extraAspects = options.audioOnly ? [] : aspectsOf(composition, width, height)
  const { container, quality, outputName, audioOnly, audioFormat = 'm4a' } = options
  // The duration follows the frames of the span, not the range asked for: 100 frames at 30 fps are
  // 3333 ms. The spread entries leave their key out altogether when there is nothing to tell, as
  // for an mp4 or a plan without colour tables.
  return {
    version: 2,
    width,
    height,
    fps,
    videoBitrate: videoBitrateFor(width, height, quality),
    audioBitrate: 192_000,
    durationMs: Math.round(grid.msAt(span.to - span.from)),
    outputName: outputName || 'export.mp4',
    sources: sources.list,
    audio,
    chunks,
    ...(container && container !== 'mp4' && { container }),
    ...(audioOnly && { audioOnly, audioFormat }),
    ...(luts.list.length > 0 && { luts: luts.list }),
    ...(extraAspects.length > 0 && { extraAspects }),
  }
}

/** Halves a stretch of the timeline until no step opens more inputs than this machine can take. */
function chunksOf(
  context: PlanContext,
  span: FrameSpan,
  isSafe: IsSafe,
  segments: readonly MainSegment[],
  layers: PlanLayers,
  depth = 0,
): RenderChunk[] {
  const { width, height, grid, options } = context
  // At full HD, 4608 MiB of memory give (2560 * 0.65 - 1450) / 12.9, so 16 inputs.
  const budget = chunkInputBudget(options.machine ?? machineProfile(), width, height)
  // Inputs can be counted only once the chunk is built. What a chunk that is then halved has added
  // to the shared lists stays there, and halves that ask for the same media get the same places.
  const chunk = buildChunkGraph(context, span, segments, layers)
  // A stretch of one second or less stays whole.
  const canHalve = span.to - span.from > grid.fps && depth < MOST_HALVINGS
  // The budget is a goal, not a guarantee: without a middle to cut at, the chunk is returned as it
  // is.
  const middle = chunk.inputs.length > budget && canHalve ? middleOf(span, isSafe) : null
  if (middle === null) return [chunk]
  const halves = [
    { from: span.from, to: middle },
    { from: middle, to: span.to },
  ]
  // Halves are worked through in order, so the chunks stay in time order at any depth.
  return halves.flatMap(half => chunksOf(context, half, isSafe, segments, layers, depth + 1))
}

/** Further versions are as fine as the main one: its shorter side stands for the 1080 of the presets. */
function aspectsOf({ extraAspects }: EditorComposition, width: number, height: number): RenderAspect[] {
  // With a main picture of 1280 × 720, a preset side of 1920 becomes 1920 * 720 / 1080 = 1280.
  const size = (side: number) => even((side * Math.min(width, height)) / 1080)
  return (extraAspects ?? []).flatMap(wanted => {
    const preset = ASPECT_PRESETS.find(({ key }) => key === wanted)
    // A key that matches no preset is dropped without a reason.
    return preset ? [{ key: preset.key, width: size(preset.width), height: size(preset.height) }] : []
  })
}

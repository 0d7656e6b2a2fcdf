import { availableParallelism, totalmem } from 'node:os'
import type { FfmpegCommand } from '../../media/startFfmpeg'
import type { ActiveRender } from './activeRender'

/** Runs tasks side by side; when one fails, the others are ended before its error is passed on. */
export async function together(job: ActiveRender, tasks: (() => Promise<void>)[]): Promise<void> {
  await Promise.allSettled(
    tasks.map(task =>
      task().catch(error => job.stop(error instanceof Error ? error : new Error(String(error)))),
    ),
  )
  job.throwIfStopped()
}

/** What a part can need at full HD, with many films open that are larger than that. */
const laneBytes = 6 * 2 ** 30
const hdPixels = 1920 * 1080
const laneCores = 2
const mostLanes = 4

/**
 * How many parts of a film are rendered at once. One alone leaves cores idle: wherever a cut comes, its encoder waits
 * for the next clip to be opened and read up to its first frame.
 */
export function lanesFor(
  parts: number,
  pixels: number,
  cores = availableParallelism(),
  memoryBytes = totalmem(),
): number {
  const bytes = laneBytes * Math.max(1, pixels / hdPixels)
  const room = Math.min(mostLanes, Math.floor(cores / laneCores), Math.floor(memoryBytes / bytes))
  return Math.min(parts, Math.max(1, room))
}

type Step = Pick<FfmpegCommand, 'inputs' | 'output'>

/**
 * FFmpeg has threads for all cores in every open film and every graph. They bring a single part sooner to its end; those
 * of several lanes would wait for each other, and decoders hold pictures in memory for each of theirs. Graphs still gain
 * by more threads than their share, as lanes are seldom busy all at once.
 */
export function sharingCores(step: Step, lanes: number, cores = availableParallelism()): Step {
  if (lanes === 1) return step
  const decoderThreads = String(Math.max(1, Math.floor(cores / lanes)))
  const graphThreads = String(Math.ceil(cores / 2))
  return {
    inputs: step.inputs.map(input =>
      'file' in input ? { ...input, options: [...(input.options ?? []), '-threads', decoderThreads] } : input,
    ),
    output: ['-filter_complex_threads', graphThreads, ...step.output],
  }
}

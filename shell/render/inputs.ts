import type { FfmpegInput } from '../../media/startFfmpeg'
import type { RenderInput, RenderPlan } from '../../bridge/renderPlan'
import type { StreamFinder } from './probe'

const silence: FfmpegInput = { generated: 'anullsrc=channel_layout=stereo:sample_rate=48000' }

type Paths = readonly (string | null | undefined)[]

type StepInput = Omit<RenderInput, 'decoder'> & { decoder?: string }

const ALPHA_DECODERS: Readonly<Record<string, string>> = { vp8: 'libvpx', vp9: 'libvpx-vp9' }

/** Gives every film whose transparency counts the decoder that its kind needs. */
export function withAlphaDecoders(
  streams: StreamFinder,
  paths: Paths,
  inputs: readonly RenderInput[],
): Promise<StepInput[]> {
  return Promise.all(
    inputs.map(async input => {
      const path = paths[input.source]
      if (!input.decoder || !path) return input
      return { ...input, decoder: ALPHA_DECODERS[(await streams.in(path)).videoCodec] }
    }),
  )
}

/** A step's inputs, as FFmpeg opens them. A step that needs only the sound does not read the pictures. */
export function stepInputs(
  plan: Pick<RenderPlan, 'fps'>,
  paths: Paths,
  inputs: readonly StepInput[],
  soundOnly = false,
): FfmpegInput[] {
  return inputs.map(({ source, seekS = 0, durS, loopImage, animated, decoder }) => {
    const file = paths[source]
    if (!file) throw new Error(`input references an unfetched source ${source}`)
    const length = durS === undefined ? [] : ['-t', durS.toFixed(3)]
    if (loopImage) return { file, options: ['-loop', '1', '-framerate', String(plan.fps), ...length] }
    const options = [
      ...(seekS > 0.0005 ? ['-ss', seekS.toFixed(3)] : []),
      ...length,
      // A film whose pictures change their size would start the whole graph anew, with all that other inputs gave.
      ...(soundOnly ? ['-vn'] : ['-reinit_filter', '0']),
      ...(animated ? ['-ignore_loop', '0'] : []),
      ...(decoder ? ['-c:v', decoder] : []),
    ]
    return { file, options }
  })
}

/** The files that a step reads, each once. */
export function filesOf(paths: Paths, inputs: readonly RenderInput[]): string[] {
  return [...new Set(inputs.flatMap(({ source }) => paths[source] ?? []))]
}

/**
 * Gives every input whose sound the graph wants, but that has none, a generated silence in its place. The silences
 * follow the step's own inputs.
 */
export async function silenceSubstitution(
  streams: StreamFinder,
  graph: string,
  inputs: readonly RenderInput[],
  paths: Paths,
): Promise<{ graph: string; silences: FfmpegInput[] }> {
  const wanted = new Set(Array.from(graph.matchAll(/\[(\d+):a\]/g), ([, index]) => Number(index)))
  const silent = new Map<number, number>()
  for (const [index, { source }] of inputs.entries()) {
    const path = paths[source]
    if (!wanted.has(index) || !path) continue
    if (!(await streams.in(path)).hasSound) silent.set(index, inputs.length + silent.size)
  }
  return {
    graph: graph.replace(/\[(\d+):a\]/g, (label, index) => {
      const substitute = silent.get(Number(index))
      return substitute === undefined ? label : `[${substitute}:a]`
    }),
    silences: Array.from(silent, () => silence),
  }
}

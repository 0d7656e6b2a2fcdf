import type { RenderInput, RenderPlan } from '../../bridge/renderPlan'
import { hasAudioStream } from './probe'
import { ALLOWED_DECODERS } from './validatePlan'

export const silence = 'anullsrc=channel_layout=stereo:sample_rate=48000'

type Paths = readonly (string | null | undefined)[]

/** FFmpeg's arguments for a step's inputs. A step that needs only the sound does not read the pictures. */
export function inputArgs(
  plan: Pick<RenderPlan, 'fps'>,
  paths: Paths,
  inputs: readonly RenderInput[],
  soundOnly = false,
): string[] {
  return inputs.flatMap(({ source, seekS = 0, durS, loopImage, decoder }) => {
    const path = paths[source]
    if (!path) throw new Error(`input references an unfetched source ${source}`)
    const length = durS === undefined ? [] : ['-t', durS.toFixed(3)]
    if (loopImage) return ['-loop', '1', '-framerate', String(plan.fps), ...length, '-i', path]
    return [
      ...(seekS > 0.0005 ? ['-ss', seekS.toFixed(3)] : []),
      ...length,
      ...(soundOnly ? ['-vn'] : []),
      ...(ALLOWED_DECODERS.has(decoder) && decoder ? ['-c:v', decoder] : []),
      ...['-i', path],
    ]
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
  ffmpeg: string,
  graph: string,
  inputs: readonly RenderInput[],
  paths: Paths,
  cache: Map<string, Promise<boolean>>,
): Promise<{ graph: string; extraInputs: string[] }> {
  const wanted = new Set(Array.from(graph.matchAll(/\[(\d+):a\]/g), ([, index]) => Number(index)))
  const silent = new Map<number, number>()
  for (const [index, { source }] of inputs.entries()) {
    const path = paths[source]
    if (!wanted.has(index) || !path) continue
    const sounds = cache.get(path) ?? hasAudioStream(ffmpeg, path)
    cache.set(path, sounds)
    if (!(await sounds)) silent.set(index, inputs.length + silent.size)
  }
  return {
    graph: graph.replace(/\[(\d+):a\]/g, (label, index) => {
      const substitute = silent.get(Number(index))
      return substitute === undefined ? label : `[${substitute}:a]`
    }),
    extraInputs: Array.from(silent, () => silence),
  }
}

export const silenceArgs = (extraInputs: readonly string[]): string[] =>
  extraInputs.flatMap(input => ['-f', 'lavfi', '-i', input])

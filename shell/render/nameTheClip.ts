/*
 * Turns the final failure of a step into a message that names a clip. The step first gets all the
 * retries of `persevere`; only then does `blame` read the step's clips one after another, without
 * the graph, until one fails. If they all read well, the message names the clips together, and if
 * there are none, the first error stands.
 */
import type { RenderInput } from '../../bridge/renderPlan'
import { runFfmpeg } from '../../media/startFfmpeg'
import { filesOf, stepInputs, withAlphaDecoders } from './inputs'
import { persevere } from './failurePolicy'
import { classify, StepFailure } from './runFf'
import type { Workshop } from './workshop'

/**
 * These bound the search: each clip gets 20 seconds, and at most 24 are tried.
 */
const patienceMs = 20_000
const mostTried = 24
const mostNamed = 3

/** Does a step as `persevere` does. When it fails for good, people learn which of its clips is to blame. */
export async function persevereWith<T>(
  shop: Workshop,
  inputs: readonly RenderInput[],
  what: 'picture' | 'sound' | 'video',
  step: () => Promise<T>,
): Promise<T> {
  const { job } = shop
  try {
    return await persevere(job, filesOf(job.manifest.sourcePaths, inputs), step)
  } catch (error) {
    // Other failures, such as a full disk or a cancelled job, say nothing about a clip and pass
    // through unchanged.
    const isOfTheClips =
      error instanceof StepFailure &&
      ['ffmpeg-failed', 'source-missing', 'stalled'].includes(error.failure.code)
    if (!isOfTheClips || job.stopped.aborted) throw error
    const detail = await blame(shop, inputs, what)
    // The job may have been stopped during the search, which ends the running read early and would
    // make a sound clip look broken.
    job.throwIfStopped()
    throw detail ? new StepFailure({ code: error.failure.code, detail }) : error
  }
}

/** Reads each clip alone, just where the step did. */
async function blame(
  { job, ffmpeg, streams }: Workshop,
  inputs: readonly RenderInput[],
  what: 'picture' | 'sound' | 'video',
): Promise<string | null> {
  const { plan, sourcePaths } = job.manifest
  // Sources without a `url` are left out, so they are neither tried nor named.
  const ofClips = inputs.filter(({ source }) => plan.sources[source]?.url)
  const labelOf = ({ source }: RenderInput) => plan.sources[source]?.label ?? ''
  for (const input of ofClips.slice(0, mostTried)) {
    const readable = await withAlphaDecoders(streams, sourcePaths, [input])
    // Decodes the same stretch with the same decoder and throws the result away. The question
    // marks let a clip lack pictures or sound, and a looped image ends after one frame, since it
    // could otherwise go on forever.
    const command = {
      options: ['-v', 'error', '-progress', 'pipe:1'],
      inputs: stepInputs(plan, sourcePaths, readable),
      output: [
        '-map',
        '0:v?',
        '-map',
        '0:a?',
        ...(input.loopImage ? ['-frames:v', '1'] : []),
        '-f',
        'null',
        '-',
      ],
    }
    const run = await runFfmpeg(ffmpeg, command, { timeout: patienceMs, signal: job.stopped })
    // A clip fails by an error or by yielding nothing; the first that does ends the search.
    if (classify(run.isDone ? 0 : 1, null, run.log) || !hasReadAnything(run.output.toString()))
      return `${namesOf([labelOf(input)])} can’t be read to its end. Replace or remove it`
  }
  if (ofClips.length === 0) return null
  return `FFmpeg could not make the ${what} of ${namesOf(ofClips.map(labelOf))}. Its report is in the terminal`
}

/** Where a download has broken off, FFmpeg finds nothing and is content with that. */
const hasReadAnything = (progress: string) => /^(frame|out_time_us)=[1-9]/m.test(progress)

/** For people: “a”, “b”, “c” and 2 more. */
export function namesOf(labels: readonly string[]): string {
  // Clips with the same label are named once and counted once: a, b, a, c, d gives three names
  // “and 1 more”.
  const names = [...new Set(labels)].map(label => `“${label}”`)
  const more = names.length > mostNamed ? ` and ${names.length - mostNamed} more` : ''
  return names.slice(0, mostNamed).join(', ') + more
}

import type { RenderInput } from '../../bridge/renderPlan'
import { runFfmpeg } from '../../media/startFfmpeg'
import { filesOf, stepInputs, withAlphaDecoders } from './inputs'
import { persevere } from './failurePolicy'
import { classify, StepFailure } from './runFf'
import type { Workshop } from './workshop'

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
    const isOfTheClips =
      error instanceof StepFailure &&
      ['ffmpeg-failed', 'source-missing', 'stalled'].includes(error.failure.code)
    if (!isOfTheClips || job.stopped.aborted) throw error
    const detail = await blame(shop, inputs, what)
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
  const ofClips = inputs.filter(({ source }) => plan.sources[source]?.url)
  const labelOf = ({ source }: RenderInput) => `“${plan.sources[source]?.label}”`
  for (const input of ofClips.slice(0, mostTried)) {
    const readable = await withAlphaDecoders(streams, sourcePaths, [input])
    const command = {
      options: ['-v', 'error'],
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
    const { isDone, log } = await runFfmpeg(ffmpeg, command, { timeout: patienceMs, signal: job.stopped })
    if (classify(isDone ? 0 : 1, null, log))
      return `${labelOf(input)} can’t be read to its end. Replace or remove it`
  }
  const names = [...new Set(ofClips.map(labelOf))]
  if (names.length === 0) return null
  const more = names.length > mostNamed ? ` and ${names.length - mostNamed} more` : ''
  return `FFmpeg could not make the ${what} of ${names.slice(0, mostNamed).join(', ')}${more}. Its report is in the terminal`
}

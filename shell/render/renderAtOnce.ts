import type { RenderPlan } from '../../bridge/renderPlan'
import { fastStart } from './joinTimeline'
import { variantWork } from './makeVariants'
import { soundStep } from './mixSound'
import { persevereWith } from './nameTheClip'
import { Pace } from './pace'
import { checkFrames, pictureStep } from './renderPicture'
import { runFf } from './runFf'
import { putInPlace, unfinished, type Workshop } from './workshop'

const mostInputs = 64

/** Filters that only cut and fit. Others keep a core busy, and the sound is better mixed beside them. */
const lightFilters = new Set([
  ...['fps', 'trim', 'tpad', 'loop', 'setpts', 'settb', 'setsar', 'format', 'null', 'color'],
  ...['scale', 'pad', 'crop', 'concat'],
])

/** Whether a film is short and plain enough to be written in one go, and not in parts that are joined afterwards. */
export function isMadeAtOnce({ chunks, audio }: RenderPlan): boolean {
  const [chunk, ...others] = chunks
  if (!chunk || others.length > 0 || chunk.inputs.length + (audio?.inputs.length ?? 0) > mostInputs)
    return false
  const filters = chunk.filterComplex.replace(/'[^']*'/g, '').matchAll(/(?<=^|[\],;])[a-z]\w*/g)
  return Array.from(filters, ([name]) => name).every(name => lightFilters.has(name))
}

/** Renders picture and sound into one file. */
export function renderAtOnce(shop: Workshop): Promise<string> {
  const { job, ffmpeg } = shop
  const { plan } = job
  const { audio, chunks, container = 'mp4' } = plan
  const [chunk] = chunks
  if (!chunk) throw new Error('a film without a picture')
  const name = `joined.${container}`
  const pace = new Pace(chunk.frames + variantWork(plan))
  const report = (us: number) => {
    const frames = Math.min(chunk.frames, (us / 1e6) * plan.fps)
    const percent = 8 + (frames / chunk.frames) * 84
    job.report(percent, 'Rendering picture and sound', pace.advanceTo(frames))
  }
  const clips = [...chunk.inputs, ...(audio?.inputs ?? [])]
  return persevereWith(shop, clips, 'video', async () => {
    const picture = await pictureStep(shop, chunk, 0)
    const sound = audio && (await soundStep(shop, audio, picture.inputs.length))
    const inputs = [...picture.inputs, ...(sound?.inputs ?? [])]
    const output = [
      ...picture.output,
      ...(sound?.output ?? ['-an']),
      ...fastStart(container),
      unfinished(job, name),
    ]
    checkFrames(await runFf(job, ffmpeg, { inputs, output }, report), chunk.frames, plan.fps, 0)
    return putInPlace(job, name)
  })
}

/*
 * Makes the picture of a film chunk by chunk, as files in the job's folder. Chunks that an earlier
 * run left whole are kept; the rest go into one list from which several lanes draw. For each, an
 * FFmpeg step is built, run into an unfinished file, checked for its length and put in place, and
 * then the manifest notes it as done. The lanes share that list and an array of frames per chunk,
 * from which the overall progress is summed.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { graphFromFile } from '../../media/ffmpegVersion'
import type { FfmpegCommand } from '../../media/startFfmpeg'
import type { RenderChunk } from '../../bridge/renderPlan'
import { videoCodecArgs } from './codecs'
import { materialiseLuts } from './colourTables'
import { waitForFiles, waitForSpace } from './failurePolicy'
import { filesOf, stepInputs, withAlphaDecoders } from './inputs'
import { variantWork } from './makeVariants'
import { persevereWith } from './nameTheClip'
import { Pace } from './pace'
import { hasLength } from './probe'
import { runFf, StepFailure } from './runFf'
import { lanesFor, sharingCores, together } from './sideBySide'
import { chunkName, putInPlace, unfinished, type Workshop } from './workshop'

/** Renders the chunks that are still missing, as many side by side as the machine can take. */
export async function renderPicture(shop: Workshop, soundShare: () => number): Promise<void> {
  const { job, ffmpeg } = shop
  const { manifest, plan } = job
  const frames = plan.chunks.reduce((sum, chunk) => sum + chunk.frames, 0)
  const pace = new Pace(frames + variantWork(plan))
  const framesDone = plan.chunks.map(() => 0)
  const missing: number[] = []
  for (const [index, chunk] of plan.chunks.entries()) {
    const file = join(job.dir, chunkName(plan, index))
    // The manifest's word isn't enough: the file must also have its length, so 300 frames at 30
    // fps have to last 10 s. Otherwise the chunk is made again.
    if (manifest.chunksDone[index] && (await hasLength(ffmpeg, file, chunk.frames / plan.fps))) {
      framesDone[index] = chunk.frames
      pace.skip(chunk.frames)
    } else {
      missing.push(index)
    }
  }

  const count = plan.chunks.length
  // Kept chunks count too: with 4 of 10 there already, the first stage names part 5.
  let finished = count - missing.length
  const report = (index: number, chunkFrames: number) => {
    // Takes the chunk's total so far, not an increment, so a second attempt simply overwrites the
    // first one's count. The cap keeps a chunk from counting for more than its share.
    framesDone[index] = Math.min(plan.chunks[index]?.frames ?? 0, chunkFrames)
    const done = framesDone.reduce((sum, some) => sum + some, 0)
    // With the sound finished and half of the frames done, this is 8 + 8 + 38 = 54.
    const percent = 8 + 8 * soundShare() + (done / frames) * 76
    const stage =
      percent < 16 ? 'Mixing the sound' : `Rendering the picture — part ${finished + 1} of ${count}`
    job.report(percent, stage, pace.advanceTo(done))
  }
  const lanes = lanesFor(missing.length, plan.width * plan.height)
  const work = async () => {
    // Nothing is awaited between looking at the list and taking from it, so no two lanes get the
    // same chunk.
    for (let index = missing.shift(); index !== undefined; index = missing.shift()) {
      await makeChunk(shop, index, lanes, report)
      finished++
    }
  }
  // With nothing missing there are zero lanes, and this ends without any work.
  await together(job, Array<typeof work>(lanes).fill(work))
}

async function makeChunk(
  shop: Workshop,
  index: number,
  lanes: number,
  report: (index: number, frames: number) => void,
): Promise<void> {
  const { job } = shop
  const { manifest, plan } = job
  const chunk = plan.chunks[index]
  if (!chunk) return
  await persevereWith(shop, chunk.inputs, 'picture', async () => {
    await renderChunk(shop, chunk, index, lanes, frames => report(index, frames))
    // Set only once the file is in place: a job cut short before this makes the chunk anew.
    manifest.chunksDone[index] = true
    await job.save()
  })
  report(index, chunk.frames)
}

async function renderChunk(
  shop: Workshop,
  chunk: RenderChunk,
  index: number,
  lanes: number,
  onFrames: (frames: number) => void,
): Promise<void> {
  const { job, ffmpeg } = shop
  const { plan } = job
  const name = chunkName(plan, index)
  const { inputs, output } = await pictureStep(shop, chunk, index)
  const exactly = ['-frames:v', String(Math.round(chunk.frames))] // it would cut off the sound, if there were any
  const step = { inputs, output: [...output, ...exactly, '-an', unfinished(job, name)] }
  const frames = await runFf(job, ffmpeg, sharingCores(step, lanes), us => onFrames((us / 1e6) * plan.fps))
  // Has to come before the file is put in place, or a chunk that is too short would pass for a
  // finished one.
  checkFrames(frames, chunk.frames, plan.fps, index)
  await putInPlace(job, name)
}

/** What FFmpeg needs to make a chunk's picture, once there is room for it and all its sources are there. */
export async function pictureStep(
  { job, ffmpeg, streams, videoEncoder }: Workshop,
  chunk: RenderChunk,
  index: number,
): Promise<Pick<FfmpegCommand, 'inputs' | 'output'>> {
  const { manifest, plan } = job
  const { videoBitrate, container = 'mp4' } = plan
  // Bits per second become bytes: 8,000,000 for 10 s are 10 MB, for which the next line asks 54 MB
  // of room.
  const bytes = (videoBitrate / 8) * (chunk.durationMs / 1000)
  await waitForSpace(job, bytes * 2.2 + 32e6, 'The disk filled up mid-render.')
  await waitForFiles(job, filesOf(manifest.sourcePaths, chunk.inputs))

  const graph = `chunk-${index}.graph`
  // The number in the name keeps lanes from overwriting each other's graphs.
  await writeFile(join(job.dir, graph), await materialiseLuts(plan.luts, chunk.filterComplex, job.dir))
  const readable = await withAlphaDecoders(streams, manifest.sourcePaths, chunk.inputs)
  const output = [
    ...(await graphFromFile(ffmpeg, graph)),
    // Some versions lose sight of the rate within a graph; the last frame would then have no length.
    ...['-map', chunk.out, '-r', String(plan.fps)],
    ...videoCodecArgs(container, videoBitrate, videoEncoder),
  ]
  return { inputs: stepInputs(plan, manifest.sourcePaths, readable), output }
}

export function checkFrames(frames: number, expected: number, fps: number, index: number) {
  // The tolerance is in seconds, either way: at 30 fps, 10 frames too few still pass and 11 don't.
  if (Math.abs(frames - expected) / fps <= 0.35) return
  const seconds = (count: number) => `${(count / fps).toFixed(2)}s`
  const detail = `part ${index + 1} came out ${seconds(frames)}, expected ${seconds(expected)}`
  throw new StepFailure({ code: 'ffmpeg-failed', detail })
}

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RenderChunk } from '../../bridge/renderPlan'
import { videoCodecArgs } from './codecs'
import { materialiseLuts } from './colourTables'
import { persevere, waitForFiles, waitForSpace } from './failurePolicy'
import { filesOf, inputArgs } from './inputs'
import { variantWork } from './makeVariants'
import { Pace } from './pace'
import { hasLength } from './probe'
import { runFf, StepFailure } from './runFf'
import { chunkName, putInPlace, unfinished, type Workshop } from './workshop'

/** Renders the chunks that are still missing, one after the other. */
export async function renderPicture(shop: Workshop, soundShare: () => number): Promise<void> {
  const { job, ffmpeg } = shop
  const { manifest, plan } = job
  const frames = plan.chunks.reduce((sum, chunk) => sum + chunk.frames, 0)
  const pace = new Pace(frames + variantWork(plan))
  let framesDone = 0

  for (const [index, chunk] of plan.chunks.entries()) {
    const file = join(job.dir, chunkName(plan, index))
    if (manifest.chunksDone[index] && (await hasLength(ffmpeg, file, chunk.frames / plan.fps))) {
      framesDone += chunk.frames
      pace.skip(chunk.frames)
      continue
    }
    const part = `part ${index + 1}`
    const report = (chunkFrames: number) => {
      const done = framesDone + Math.min(chunk.frames, chunkFrames)
      const percent = 8 + 8 * soundShare() + (done / frames) * 76
      const stage =
        percent < 16 ? 'Mixing the sound' : `Rendering the picture — ${part} of ${plan.chunks.length}`
      job.report(percent, stage, pace.advanceTo(done))
    }
    await persevere(job, filesOf(manifest.sourcePaths, chunk.inputs), async () => {
      await renderChunk(shop, chunk, index, report)
      manifest.chunksDone[index] = true
      await job.save()
    })
    framesDone += chunk.frames
  }
}

async function renderChunk(
  { job, ffmpeg, videoEncoder }: Workshop,
  chunk: RenderChunk,
  index: number,
  onFrames: (frames: number) => void,
): Promise<void> {
  const { manifest, plan } = job
  const { videoBitrate, fps, container = 'mp4' } = plan
  const bytes = (videoBitrate / 8) * (chunk.durationMs / 1000)
  await waitForSpace(job, bytes * 2.2 + 32e6, 'The disk filled up mid-render.')
  await waitForFiles(job, filesOf(manifest.sourcePaths, chunk.inputs))

  const graph = `chunk-${index}.graph`
  await writeFile(join(job.dir, graph), await materialiseLuts(plan.luts, chunk.filterComplex, job.dir))
  const name = chunkName(plan, index)
  const args = [
    ...inputArgs(plan, manifest.sourcePaths, chunk.inputs),
    ...[
      '-filter_complex_script',
      graph,
      '-map',
      chunk.out,
      '-an',
      '-frames:v',
      String(Math.round(chunk.frames)),
    ],
    ...videoCodecArgs(container, videoBitrate, videoEncoder),
    unfinished(job, name),
  ]
  const frames = await runFf(job, ffmpeg, args, us => onFrames((us / 1e6) * fps))
  checkFrames(frames, chunk.frames, fps, index)
  await putInPlace(job, name)
}

function checkFrames(frames: number, expected: number, fps: number, index: number) {
  if (Math.abs(frames - expected) / fps <= 0.35) return
  const seconds = (count: number) => `${(count / fps).toFixed(2)}s`
  const part = `part ${index + 1}`
  throw new StepFailure(
    { code: 'ffmpeg-failed', detail: `${part} rendered the wrong length` },
    `${part} came out ${seconds(frames)}, expected ${seconds(expected)}`,
  )
}

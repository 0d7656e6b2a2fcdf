/*
 * Takes a render job from its plan to a delivered file, then to the extra versions of it. The
 * manifest carries the state between runs: while it has no outPath, sources are fetched and
 * checked and the film or sound is made; once it has one, all that is skipped. Sound alone is
 * mixed and delivered, while a video is either made in one go or has its sound and picture made
 * side by side and then joined. The manifest is saved before anything it makes superfluous is
 * removed.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { RenderResult } from '../../bridge/localRender'
import type { RenderPlan } from '../../bridge/renderPlan'
import { Abandoned, Cancelled, type ActiveRender } from './activeRender'
import { refuseBrokenOff } from './brokenOff'
import { AUDIO_CODECS, encoderAvailable, h264Encoder } from './codecs'
import type { RenderDeps } from './deps'
import { estimateBytes, persevere, waitForSpace } from './failurePolicy'
import type { FfmpegFinder } from './ffmpegFinder'
import { outputBase } from './fileNames'
import { joinTimeline } from './joinTimeline'
import { makeVariants } from './makeVariants'
import { mixSound } from './mixSound'
import { probeDurationS, StreamFinder } from './probe'
import { isMadeAtOnce, renderAtOnce } from './renderAtOnce'
import { renderPicture } from './renderPicture'
import { together } from './sideBySide'
import { fetchSources, refuseChanged, type RequestHeaders } from './sources'
import { deliver, removeParts, removeUnfinished, soundCodec, soundName, type Workshop } from './workshop'

interface RenderTools {
  finder: FfmpegFinder
  pathForGrant: RenderDeps['pathForGrant']
}

/**
 * Turns a job's plan into its output file. Every finished step stands in the manifest, so whatever ends a run, the
 * next one takes up the work from there.
 */
export async function executeManifest(
  job: ActiveRender,
  headers: readonly RequestHeaders[],
  { finder, pathForGrant }: RenderTools,
): Promise<RenderResult> {
  const { manifest, plan } = job
  // The whole of this step counts for 2 percent, which is where fetching the media starts.
  const ffmpeg = await finder.readyFfmpeg((percent, stage) =>
    job.emit({ type: 'progress', percent: Math.floor(percent * 0.02), stage }),
  )
  // Asked before any source is fetched, so a plan that this FFmpeg can't write fails early.
  const videoEncoder = await usableEncoder(ffmpeg, plan)
  const streams = new StreamFinder(ffmpeg)
  await removeUnfinished(job)
  if (!manifest.outPath) {
    await waitForSpace(job, estimateBytes(plan), 'Not enough space to start this export.')
    job.report(2, 'Fetching media')
    await fetchSources(job, streams, headers, pathForGrant)
    await refuseBrokenOff(job, ffmpeg)
    await refuseChanged(job) // parts that an earlier run has finished show the old file
  }
  const shop = { job, ffmpeg, streams, videoEncoder }
  if (!manifest.outPath) {
    const made = plan.audioOnly ? soundFile(shop) : videoFile(shop)
    // A stopped job keeps its own reason. For other errors, refuseChanged may throw first, as a
    // source that changed meanwhile explains the failure better; if it finds nothing, the first
    // error goes on.
    const path = await made.catch(async error => {
      if (error instanceof Cancelled || error instanceof Abandoned) throw error
      await refuseChanged(job) // the better reason
      throw error
    })
    // A source can also change during a run that succeeds. This has to come before outPath is set,
    // or later runs would take the result as made.
    await refuseChanged(job)
    manifest.outPath = path
  }
  // From here on the parts may go: a later run only makes the extra versions.
  await persevere(job, [], () => job.save())
  // Only after the save: if the run ended in between with no outPath on the disk, the next one
  // would look for parts that are gone.
  await removeParts(job)

  // Versions that could not be made are named in the result beside the finished export.
  const missingVariants = plan.audioOnly ? [] : await makeVariants(shop, manifest.outPath)
  const { variants } = manifest
  const result: RenderResult = {
    id: manifest.id,
    path: manifest.outPath,
    sizeBytes: (await stat(manifest.outPath)).size,
    ...(variants?.length ? { variants } : {}),
    ...(missingVariants.length > 0 ? { missingVariants } : {}),
  }
  Object.assign(manifest, { state: 'done', percent: 100, result })
  // Saved before the last report, so the manifest on the disk already says done when receivers
  // hear of it.
  await persevere(job, [], () => job.save())
  job.report(100, 'Finished')
  return result
}

/** The plan's video encoder, when this FFmpeg can write what the plan asks for. */
async function usableEncoder(ffmpeg: string, plan: RenderPlan): Promise<string> {
  const { audioOnly, audioFormat = 'm4a', container } = plan
  // Goes by the encoders FFmpeg lists, and the first one absent ends the render. H.264 below is
  // tested by a short trial encoding instead.
  const need = async (encoders: string[], format: string) => {
    for (const encoder of encoders) {
      if (!(await encoderAvailable(ffmpeg, encoder)))
        throw new Error(
          `This render engine build cannot write ${format} yet — it updates together with the app.`,
        )
    }
  }
  if (audioOnly) {
    await need([AUDIO_CODECS[audioFormat].encoder], audioFormat.toUpperCase())
    return ''
  }
  if (container !== 'webm') return h264Encoder(ffmpeg)
  // The sound encoder is required even when the plan has no audio.
  await need(['libvpx-vp9', 'libopus'], 'WebM')
  return 'libvpx-vp9'
}

async function soundFile(shop: Workshop): Promise<string> {
  const { job } = shop
  job.report(8, 'Mixing the sound')
  // Mixing fills the range from 8 to 92: a share of 0.5 gives 8 + 42 = 50.
  await mixSound(shop, share => job.report(8 + share * 84, 'Mixing the sound'))
  const sound = join(job.dir, soundName(job.plan))
  const name = `${outputBase(job.plan.outputName)}.${soundCodec(job.plan).extension}`
  return deliver(job, sound, name, () => checkLength(shop, sound))
}

async function videoFile(shop: Workshop): Promise<string> {
  const { job, videoEncoder } = shop
  const { manifest, plan } = job
  const name = `${outputBase(plan.outputName)}.${plan.container}`
  if (isMadeAtOnce(plan)) return deliver(job, await renderAtOnce(shop), name) // its frames were counted

  // Chunks from a run with another encoder are marked as not done, so that one film doesn't mix
  // the two. The comparison needs the old name, hence the assignment comes after it.
  if (manifest.videoEncoder !== videoEncoder) manifest.chunksDone.fill(false)
  manifest.videoEncoder = videoEncoder

  // Starts at 1 when there is nothing left to mix. The mixing updates it while the picture is
  // rendered, and renderPicture gets a function so that it reads the current value.
  let soundShare = plan.audio && !manifest.audioDone ? 0 : 1
  job.report(8, plan.audio ? 'Mixing the sound' : 'Preparing')
  await together(job, [
    () => mixSound(shop, share => (soundShare = share)),
    () => renderPicture(shop, () => soundShare),
  ])

  job.report(92, 'Joining the timeline')
  const joined = await joinTimeline(shop)
  return deliver(job, joined, name, () => checkLength(shop, joined))
}

async function checkLength({ job, ffmpeg }: Workshop, file: string): Promise<void> {
  const expectedS = job.plan.durationMs / 1000
  const lengthS = await probeDurationS(ffmpeg, file)
  // For a plan of 10 s, 10.75 s still passes and 10.8 s fails. A length that can't be told is let
  // through.
  if (lengthS !== null && Math.abs(lengthS - expectedS) > 0.75)
    throw new Error(`the export came out ${lengthS.toFixed(2)}s, expected ${expectedS.toFixed(2)}s`)
}

/*
 * Makes the extra shapes of a finished film by cropping, scaling and encoding its picture again,
 * while its sound is copied. Each finished version is recorded in the job's manifest and saved at
 * once, so a render that is resumed makes only those still lacking. A version that fails is
 * skipped and its key handed back, but a stopped job ends the whole loop.
 */
import { stat } from 'node:fs/promises'
import type { RenderAspect, RenderPlan } from '../../bridge/renderPlan'
import { videoCodecArgs } from './codecs'
import { outputBase } from './fileNames'
import { fastStart } from './joinTimeline'
import { runFf } from './runFf'
import { deliver, unfinished, type Workshop } from './workshop'

const area = ({ width, height }: { width: number; height: number }) => width * height

/** How many frames of the main picture the extra versions are worth. */
export const variantWork = (plan: RenderPlan): number =>
  (plan.extraAspects ?? []).reduce(
    (sum, aspect) => sum + (plan.durationMs / 1000) * plan.fps * (area(aspect) / area(plan)),
    0,
  )

/** The largest centred cut of the plan's picture in an aspect's shape, then scaled to its size. */
function variantFilter(plan: Pick<RenderPlan, 'width' | 'height'>, aspect: RenderAspect): string {
  // From 1920×1080 to 1080×1920 the ratio is 0.5625: the width becomes 608, and the height, 1081
  // by that width, is held to 1080. The cut is `crop=608:1080`.
  const ratio = aspect.width / aspect.height
  const width = Math.min(plan.width, Math.round(plan.height * ratio))
  const height = Math.min(plan.height, Math.round(width / ratio))
  // Rounding can give an odd length; dropping one pixel keeps the cut within the picture.
  const even = (length: number) => length - (length % 2)
  return `crop=${even(width)}:${even(height)},scale=${aspect.width}:${aspect.height},setsar=1`
}

/** Crops the extra versions out of the finished file; answers the keys of those that could not be made. */
export async function makeVariants({ job, ffmpeg, videoEncoder }: Workshop, film: string): Promise<string[]> {
  const { manifest, plan } = job
  const { extraAspects = [], container = 'mp4' } = plan
  const missing: string[] = []
  for (const [index, aspect] of extraAspects.entries()) {
    const { key, width, height } = aspect
    // The list belongs to the manifest itself, so what is pushed below is kept by `job.save()`.
    const made = (manifest.variants ??= [])
    if (made.some(variant => variant.key === key)) continue
    await job.respectUserPause()
    // Spreads all versions over 96 to 99 percent: halfway through the second of two gives 96 + 1.5
    // / 2 × 3 = 98.25.
    const report = (share: number) =>
      job.report(96 + ((index + Math.min(1, share)) / extraAspects.length) * 3, `Building the ${key} version`)
    report(0)
    const name = `${outputBase(plan.outputName)}-${key.replace(':', 'x')}.${container}`
    // Bits follow the area, so a quarter of the picture gets a quarter of the bitrate, but not
    // less than 1 Mbit/s.
    const bitrate = Math.max(1e6, Math.round((plan.videoBitrate * area(aspect)) / area(plan)))
    const output = [
      ...['-vf', variantFilter(plan, aspect), ...videoCodecArgs(container, bitrate, videoEncoder)],
      ...(plan.audio ? ['-c:a', 'copy'] : ['-an']),
      ...fastStart(container),
      unfinished(job, name),
    ]
    try {
      await runFf(job, ffmpeg, { inputs: [{ file: film }], output }, us =>
        report(us / 1000 / plan.durationMs),
      )
      const path = await deliver(job, unfinished(job, name), name)
      made.push({ key, path, width, height, sizeBytes: (await stat(path)).size })
      await job.save()
    } catch {
      // A stop also lands here as an error; it must go on upwards and not count as a version that
      // failed.
      job.throwIfStopped()
      missing.push(key)
    }
  }
  return missing
}

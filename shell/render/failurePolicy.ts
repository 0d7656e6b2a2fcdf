import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { RenderPlan } from '../../bridge/renderPlan'
import { freeBytesOf, isDiskFull } from '../dataFolder'
import { Abandoned, Cancelled, type ActiveRender } from './activeRender'
import { StepFailure } from './runFf'

/** Room for the parts and the finished file side by side, and some to spare. */
export function estimateBytes({ videoBitrate, audioBitrate = 0, durationMs }: RenderPlan): number {
  return Math.round(((videoBitrate + audioBitrate) / 8) * (durationMs / 1000) * 2.4 + 64e6)
}

/** Null when the volume can't be asked, which counts as enough. */
export async function freeBytesAt(folder: string): Promise<number | null> {
  return freeBytesOf(folder).catch(() => null)
}

/** Holds the job until the volume has this much room. */
export async function waitForSpace(job: ActiveRender, needBytes: number, detail: string): Promise<void> {
  const free = await freeBytesAt(job.dir)
  if (free === null || free >= needBytes) return
  await job.waitUntil('disk-full', detail, Math.ceil(needBytes - free), async () => {
    const nowFree = await freeBytesAt(job.dir)
    return nowFree === null || nowFree >= needBytes
  })
}

/** Holds the job while one of these files is gone, as with a drive that was unplugged. */
export async function waitForFiles(job: ActiveRender, paths: readonly string[]): Promise<void> {
  for (const path of paths) {
    if (!existsSync(path))
      await job.waitUntil('source-missing', basename(path), undefined, async () => existsSync(path))
  }
}

/** Does a step until it succeeds, waits for what it lacks, or gives up. `sources` are the files it reads. */
export async function persevere<T>(
  job: ActiveRender,
  sources: readonly string[],
  step: () => Promise<T>,
): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    await job.respectUserPause()
    try {
      return await step()
    } catch (error) {
      await handleInvocationFailure(job, error, attempt, sources)
    }
  }
}

/** Returns when the step should be tried again; throws when the job has failed. */
export async function handleInvocationFailure(
  job: ActiveRender,
  error: unknown,
  attempt: number,
  sources: readonly string[] = [],
): Promise<void> {
  job.throwIfStopped()
  if (error instanceof Cancelled || error instanceof Abandoned) throw error
  const code = codeOf(error)
  if (code === 'disk-full') {
    const estimate = estimateBytes(job.plan)
    return job.waitUntil('disk-full', 'The disk filled up mid-render.', estimate, async () => {
      const free = await freeBytesAt(job.dir)
      return free === null || free > estimate / 4
    })
  }
  if (code === 'source-missing' && sources.some(path => !existsSync(path))) return waitForFiles(job, sources)
  if (code === 'interrupted') {
    await job.respectUserPause()
    if (attempt < 4) return
  } else if (attempt === 0) {
    return job.nap(job.timings.retryMs)
  }
  throw error
}

function codeOf(error: unknown) {
  if (error instanceof StepFailure) return error.failure.code
  return isDiskFull(error) ? 'disk-full' : 'ffmpeg-failed'
}

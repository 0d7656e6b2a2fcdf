import { isBrokenOff } from '../../media/brokenOff'
import { endOfLastPacketMs } from '../../media/lastPacket'
import type { ActiveRender } from './activeRender'
import { namesOf } from './nameTheClip'

/** So much may be missing: hardly anybody sees that the last picture stands still. */
const unseenMs = 500

/**
 * A download that broke off still tells the length of the whole. FFmpeg would repeat its last picture up to there, and
 * report no failure. What is there of it can be used.
 */
export async function refuseBrokenOff(job: ActiveRender, ffmpeg: string): Promise<void> {
  const { plan, sourcePaths } = job.manifest
  const inputs = [...plan.chunks, ...(plan.audio ? [plan.audio] : [])].flatMap(step => step.inputs)
  for (const [index, file] of sourcePaths.entries()) {
    if (!file || !(await isBrokenOff(file))) continue
    const ends = inputs
      .filter(({ source }) => source === index)
      .map(({ seekS = 0, durS = 0 }) => 1000 * (seekS + durS))
    const endMs = (await endOfLastPacketMs(ffmpeg, file, job.stopped)) ?? 0
    job.throwIfStopped()
    if (endMs >= Math.max(...ends) - unseenMs) continue
    const name = namesOf([plan.sources[index]?.label ?? ''])
    const advice = 'Shorten the clip, or get the file again.'
    throw new Error(`${name} breaks off before your clip ends, as if its download had stopped. ${advice}`)
  }
}

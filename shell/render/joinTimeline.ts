import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { persevere } from './failurePolicy'
import { runFf } from './runFf'
import { chunkName, putInPlace, soundName, unfinished, type Workshop } from './workshop'

/** Strings the chunks together and adds the sound, without encoding anything again. */
export async function joinTimeline({ job, ffmpeg }: Workshop): Promise<string> {
  const { plan } = job
  const container = plan.container ?? 'mp4'
  const joined = `joined.${container}`
  // The exact length of each keeps the next in its place, whatever its file says of itself.
  const lines = plan.chunks.flatMap(({ frames }, index) => [
    `file '${chunkName(plan, index)}'`,
    `duration ${(frames / plan.fps).toFixed(6)}`,
  ])
  return persevere(job, [], async () => {
    await writeFile(join(job.dir, 'list.txt'), lines.join('\n'))
    const inputs = [{ joined: 'list.txt' }, ...(plan.audio ? [{ file: soundName(plan) }] : [])]
    const output = [
      ...['-map', '0:v', '-c:v', 'copy'],
      ...(plan.audio ? ['-map', '1:a', '-c:a', 'copy'] : ['-an']),
      ...fastStart(container),
      unfinished(job, joined),
    ]
    await runFf(job, ffmpeg, { inputs, output }, us =>
      job.report(92 + Math.min(4, (us / 1000 / plan.durationMs) * 4), 'Writing the file'),
    )
    return putInPlace(job, joined)
  })
}

/** Lets a file play while it is still being downloaded. */
export const fastStart = (container: string): string[] =>
  container === 'mp4' || container === 'mov' ? ['-movflags', '+faststart'] : []

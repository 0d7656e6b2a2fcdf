import { open, readdir, rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { RenderPlan } from '../../bridge/renderPlan'
import { moveFile } from '../../media/moveFile'
import type { ActiveRender } from './activeRender'
import type { StreamFinder } from './probe'
import { AUDIO_CODECS, audioForContainer, type AudioCodec } from './codecs'

/** What every step of a render works with. */
export interface Workshop {
  job: ActiveRender
  ffmpeg: string
  streams: StreamFinder
  videoEncoder: string
}

export function soundCodec(plan: RenderPlan): AudioCodec {
  const { audioOnly, audioFormat = 'm4a', container = 'mp4', audioBitrate = 192_000 } = plan
  return audioOnly ? AUDIO_CODECS[audioFormat] : audioForContainer(container, audioBitrate)
}

export const soundName = (plan: RenderPlan): string => `audio.${soundCodec(plan).extension}`

export const chunkName = (plan: RenderPlan, index: number): string =>
  `chunk-${String(index).padStart(4, '0')}.${plan.container === 'webm' ? 'webm' : 'mp4'}`

/** A file that is still being written. Only a complete one gets its own name, by `putInPlace`. */
export const unfinished = (job: ActiveRender, name: string): string => join(job.dir, `part-${name}`)

/** Parts are not forced onto the disk, which takes long; a resumed job looks whether they are whole. */
export async function putInPlace(job: ActiveRender, name: string): Promise<string> {
  const path = join(job.dir, name)
  await moveFile(unfinished(job, name), path)
  return path
}

/** Gives a finished file its name once it has passed its check and is safely on the disk. */
export async function deliver(
  job: ActiveRender,
  file: string,
  name: string,
  check = async () => {},
): Promise<string> {
  const handle = await open(file, 'r+')
  try {
    await Promise.all([check(), handle.sync()])
  } finally {
    await handle.close()
  }
  const path = join(job.dir, name)
  await moveFile(file, path)
  return path
}

/** Also takes the names from an FFmpeg that outlived a crash of ours and may still be writing. */
export async function removeUnfinished(job: ActiveRender): Promise<void> {
  for (const name of await readdir(job.dir)) {
    if (name.startsWith('part-')) await rm(join(job.dir, name), { force: true }).catch(() => {})
  }
}

/** Deletes what the finished file was made from, but nothing that lies outside the job's folder. */
export async function removeParts(job: ActiveRender): Promise<void> {
  const { plan, sourcePaths } = job.manifest
  const names = [...plan.chunks.map((_, index) => chunkName(plan, index)), soundName(plan), 'list.txt']
  const fetched = sourcePaths.filter(path => path !== null).filter(path => path.startsWith(job.dir + sep))
  for (const path of [...names.map(name => join(job.dir, name)), ...fetched])
    await rm(path, { force: true }).catch(() => {})
}

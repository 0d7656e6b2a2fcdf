import { open } from 'node:fs/promises'
import { runFfmpeg } from '../../media/startFfmpeg'
import type { ActiveRender } from './activeRender'
import { hasReadAnything, namesOf } from './nameTheClip'

const patienceMs = 20_000
/** So much may be missing: hardly anybody sees that the last picture stands still. */
const unseenS = 0.5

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
      .map(({ seekS = 0, durS = 0 }) => seekS + durS)
    const isThere = await canBeRead(job, ffmpeg, file, Math.max(0, ...ends) - 2 * unseenS)
    job.throwIfStopped()
    if (isThere) continue
    const name = namesOf([plan.sources[index]?.label ?? ''])
    const advice = 'Shorten the clip, or get the file again.'
    throw new Error(`${name} breaks off before your clip ends, as if its download had stopped. ${advice}`)
  }
}

/** Whether a moment of a file is there. */
async function canBeRead({ stopped }: ActiveRender, ffmpeg: string, file: string, atS: number) {
  const moment = ['-ss', Math.max(0, atS).toFixed(3), '-t', String(unseenS)]
  const command = {
    options: ['-v', 'error', '-progress', 'pipe:1'],
    inputs: [{ file, options: moment }],
    output: ['-map', '0:v?', '-map', '0:a?', '-c', 'copy', '-f', 'null', '-'],
  }
  const { log, output } = await runFfmpeg(ffmpeg, command, { timeout: patienceMs, signal: stopped })
  return hasReadAnything(output.toString()) && !log.includes('partial file')
}

const knownBoxes = ['ftyp', 'moov', 'free', 'skip', 'wide', 'uuid', 'mdat']

/** Whether an MP4 or QuickTime file ends before its pictures and sounds do. It is a row of boxes that tell their size. */
async function isBrokenOff(path: string): Promise<boolean> {
  const file = await open(path).catch(() => null)
  if (!file) return false // the step that needs it waits for it
  try {
    const { size: end } = await file.stat()
    const head = Buffer.alloc(16)
    let [type, at] = ['', 0]
    while (at < end) {
      await file.read(head, 0, head.length, at)
      type = head.toString('latin1', 4, 8)
      const shortSize = head.readUInt32BE(0)
      const size = shortSize === 1 ? Number(head.readBigUInt64BE(8)) : shortSize
      if (!knownBoxes.includes(type) || size < 8) return false
      at += size
    }
    return type === 'mdat' && at > end
  } finally {
    await file.close()
  }
}

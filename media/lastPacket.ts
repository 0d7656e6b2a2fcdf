import { timeMs } from './mediaFacts'
import { runFfmpeg } from './startFfmpeg'

/** Each packet is read, so a long recording takes a while; FFmpeg says how far it is all the time. */
const readingThrough = { timeout: 10 * 60_000, maxBuffer: 1 << 26 }

/**
 * Where the last packet of a file ends. Recordings that a browser made tell their length in no other way, and files
 * that broke off tell that of the whole.
 */
export async function endOfLastPacketMs(
  ffmpeg: string,
  file: string,
  signal?: AbortSignal,
): Promise<number | null> {
  const output = ['-map', '0:v?', '-map', '0:a?', '-c', 'copy', '-f', 'null', '-']
  const command = { inputs: [{ file }], output }
  const { isDone, log } = await runFfmpeg(ffmpeg, command, { ...readingThrough, signal })
  return isDone ? timeMs([...log.matchAll(/ time=(\S+)/g)].at(-1)?.[1]) : null
}

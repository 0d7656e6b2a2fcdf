import { timeMs } from './mediaFacts'
import { runFfmpeg } from './startFfmpeg'

/** Each packet is read, so a long recording takes a while; FFmpeg says how far it is all the time. */
const readingThrough = { timeout: 10 * 60_000, maxBuffer: 1 << 26 }

/** Where the last packet of a file ends. Recordings that a browser made tell their length in no other way. */
export async function endOfLastPacketMs(ffmpeg: string, file: string): Promise<number | null> {
  const output = ['-map', '0:v?', '-map', '0:a?', '-c', 'copy', '-f', 'null', '-']
  const { isDone, log } = await runFfmpeg(ffmpeg, { inputs: [{ file }], output }, readingThrough)
  return isDone ? timeMs([...log.matchAll(/ time=(\S+)/g)].at(-1)?.[1]) : null
}

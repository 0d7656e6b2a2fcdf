import { toTheClock } from '../media/soundClock'
import { runFfmpeg } from '../media/startFfmpeg'

/** Enough to see what is loud. */
const samplesPerSecond = 16_000
const samplesPerPeak = samplesPerSecond / 100

/** A large film may lie on a slow disk. */
const listening = { timeout: 5 * 60_000, maxBuffer: 64 * 1024 ** 2 }

/** The highest sample of each hundredth of a second of a film or sound; null when FFmpeg can't hear it. */
export async function loudnessOf(
  ffmpeg: string,
  file: string,
  fromMs: number,
  lengthMs: number,
): Promise<number[] | null> {
  const input = { file, options: ['-ss', `${fromMs}ms`, '-t', `${lengthMs}ms`] }
  const filters = `pan=mono|c0=c0,${toTheClock(samplesPerSecond)}`
  const output = ['-map', '0:a:0', '-af', filters, '-f', 's16le', 'pipe:1']
  const ran = await runFfmpeg(ffmpeg, { inputs: [input], output }, listening)
  if (!ran.isDone) return null
  const { buffer, byteOffset, length } = ran.output
  const samples = new Int16Array(buffer, byteOffset, length / 2)
  return Array.from({ length: Math.ceil(samples.length / samplesPerPeak) }, (_, i) =>
    highest(samples.subarray(i * samplesPerPeak, (i + 1) * samplesPerPeak)),
  )
}

function highest(samples: Int16Array): number {
  let most = 0
  for (const sample of samples) most = Math.max(most, Math.abs(sample))
  return most
}

import { execFileSync } from 'node:child_process'
import { graphFromFile } from '../../../media/ffmpegVersion'

/** Samples per second of `evaluateInFfmpeg`. */
export const SAMPLE_RATE = 50

/** What the real FFmpeg makes of expressions of "t", each sampled from 0 on; all in one run. */
export async function evaluateInFfmpeg(expressions: readonly string[], seconds: number): Promise<number[][]> {
  const sources = expressions.map(
    (expression, i) => `aevalsrc='${expression}':s=${SAMPLE_RATE}:d=${seconds}[e${i}]`,
  )
  const labels = expressions.map((_, i) => `[e${i}]`).join('')
  const graph = `${sources.join(';')};${labels}concat=n=${expressions.length}:v=0:a=1`
  const given = await graphFromFile('ffmpeg', 'pipe:0')
  const options = ['-v', 'error', ...given, '-c:a', 'pcm_f64le', '-f', 'f64le', '-']
  const bytes = execFileSync('ffmpeg', options, { input: graph, maxBuffer: 1 << 28 })
  const values = Array.from({ length: bytes.length / 8 }, (_, i) => bytes.readDoubleLE(i * 8))
  const count = seconds * SAMPLE_RATE
  return expressions.map((_, i) => values.slice(i * count, (i + 1) * count))
}

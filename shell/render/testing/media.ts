/*
 * Makes test clips and measures finished films by running the real FFmpeg and ffprobe. Results are
 * read as raw pixels or samples from standard output, so a test can compare plain numbers.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { findOnPath } from '../../../platform/findBrowser'

export const ffmpeg = findOnPath(['ffmpeg']) ?? 'ffmpeg'
const run = promisify(execFile)

export async function runFfmpeg(...args: string[]): Promise<Buffer> {
  // Raw bytes, since decoding as text would spoil pixels and samples. The limit is 256 MiB,
  // because execFile stops a program that prints more than its small default.
  const options = { encoding: 'buffer', maxBuffer: 2 ** 28 } as const
  return (await run(ffmpeg, ['-v', 'error', '-y', ...args], options)).stdout
}

interface ClipLook {
  seconds: number
  colour: string
  /** A steady tone, else silence; null for a file without sound. */
  toneHz?: number | null
}

/** A clip of one colour, at 25 frames a second. */
export async function makeClip(folder: string, name: string, look: ClipLook): Promise<string> {
  const path = join(folder, name)
  const { seconds, colour, toneHz } = look
  const sound = toneHz ? `sine=frequency=${toneHz}:sample_rate=48000` : 'anullsrc=r=48000'
  // The generated picture and sound have no end of their own; -t, placed before the output, sets
  // the length.
  await runFfmpeg(
    ...['-f', 'lavfi', '-i', `color=${colour}:size=160x90:rate=25`],
    ...(toneHz === null ? ['-an'] : ['-f', 'lavfi', '-i', sound, '-c:a', 'aac']),
    ...['-t', String(seconds), '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', path],
  )
  return path
}

interface Rgb {
  r: number
  g: number
  b: number
}

/** The mean colour of every frame. */
export async function frameColours(file: string): Promise<Rgb[]> {
  // Averaging down to one pixel gives the mean colour, and passthrough neither repeats nor drops
  // frames, so the length of the result is the true frame count: 30 bytes are 10 frames.
  const scaled = ['-vf', 'scale=1:1:flags=area', '-fps_mode', 'passthrough']
  const bytes = await runFfmpeg('-i', file, ...scaled, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-')
  return Array.from({ length: bytes.length / 3 }, (_, i) => ({
    r: bytes[i * 3] ?? 0,
    g: bytes[i * 3 + 1] ?? 0,
    b: bytes[i * 3 + 2] ?? 0,
  }))
}

/** Where the sound is loud, in seconds, found to about a millisecond. */
export async function loudSpans(file: string): Promise<{ fromS: number; toS: number }[]> {
  const bytes = await runFfmpeg('-i', file, '-f', 's16le', '-ac', '1', '-ar', '48000', '-')
  const spans: { fromS: number; toS: number }[] = []
  // Each mono sample takes two bytes, so byte 96000 is at 1 s.
  for (let at = 0; at + 1 < bytes.length; at += 2) {
    if (Math.abs(bytes.readInt16LE(at)) < 800) continue
    const seconds = at / 2 / 48_000
    const last = spans.at(-1)
    // A tone passes through zero in each period, so quiet gaps under 20 ms don't end a span.
    if (last && seconds - last.toS < 0.02) last.toS = seconds
    else spans.push({ fromS: seconds, toS: seconds })
  }
  return spans
}

interface Probed {
  streams: Record<string, unknown>[]
  format: Record<string, string>
}

export async function probe(file: string): Promise<Probed> {
  const ffprobe = findOnPath(['ffprobe']) ?? 'ffprobe'
  const { stdout } = await run(ffprobe, ['-v', 'error', '-of', 'json', '-show_streams', '-show_format', file])
  return JSON.parse(stdout) as Probed
}

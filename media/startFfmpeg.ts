import { type ChildProcessByStdio, execFile, type ExecFileOptions, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'

/**
 * What may be read. A playlist is missing on purpose: one that calls itself a video could take other files of this
 * machine into a film. So is plain text, which FFmpeg would draw.
 */
const mediaFormats = [
  ...['mov', 'matroska', 'webm', 'avi', 'mpegts', 'mpeg', 'asf', 'flv'],
  ...['mp3', 'wav', 'aac', 'flac', 'ogg', 'aiff', 'caf'],
  ...['gif', 'apng', 'image2', 'jpeg_pipe', 'png_pipe', 'webp_pipe', 'webp_anim', 'bmp_pipe', 'tiff_pipe'],
].join()

export type FfmpegInput =
  /** A file from anywhere. Its options, such as "-ss", stand before it. */
  | { file: string; options?: readonly string[] }
  /** A picture or sound that a filter makes. Its text must be our own. */
  | { generated: string }
  /** A list that we wrote, of files to be strung together. */
  | { joined: string }
  /** PNGs that we made, one after another on the program's standard input. */
  | { picturesPerSecond: number }

export interface FfmpegCommand {
  /** For the program as a whole. */
  options?: readonly string[]
  inputs: readonly FfmpegInput[]
  /** Everything that follows the inputs. */
  output: readonly string[]
}

const only = (formats: string) => ['-protocol_whitelist', 'file', '-format_whitelist', formats]

function inputArgs(input: FfmpegInput): string[] {
  if ('generated' in input) return ['-f', 'lavfi', '-i', input.generated]
  if ('joined' in input)
    return [...only(`concat,${mediaFormats}`), '-f', 'concat', '-safe', '0', '-i', input.joined]
  if ('picturesPerSecond' in input) {
    const atOnce = ['-probesize', '32', '-analyzeduration', '0', '-threads', '1'] // else it collects many first
    const rate = ['-framerate', String(input.picturesPerSecond)]
    return ['-f', 'image2pipe', ...rate, ...atOnce, '-c:v', 'png', '-i', 'pipe:0']
  }
  // The prefix keeps a colon in a name from being taken for a protocol.
  return [...only(mediaFormats), ...(input.options ?? []), '-i', `file:${input.file}`]
}

const argsOf = ({ options = [], inputs, output }: FfmpegCommand): string[] => [
  '-hide_banner',
  '-nostdin',
  ...options,
  ...inputs.flatMap(inputArgs),
  ...output,
]

/** Every FFmpeg that opens a file is started here or by `runFfmpeg`, so none opens what it should not. */
export function startFfmpeg(
  program: string,
  command: FfmpegCommand,
  folder: string,
): ChildProcessByStdio<null, Readable, Readable> {
  return spawn(program, argsOf(command), {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
}

export interface Ran {
  isDone: boolean
  output: Buffer
  log: string
}

/** Starts an FFmpeg that makes a film of the pictures it is sent. */
export function startFilming(
  program: string,
  picturesPerSecond: number,
  output: readonly string[],
): ChildProcessByStdio<Writable, null, Readable> {
  const args = argsOf({ options: ['-v', 'error'], inputs: [{ picturesPerSecond }], output })
  return spawn(program, args, { stdio: ['pipe', 'ignore', 'pipe'], windowsHide: true })
}

/** Runs FFmpeg to its end; what it writes to `pipe:1` is the output. Never rejects. */
export function runFfmpeg(
  program: string,
  command: FfmpegCommand,
  options: ExecFileOptions = {},
): Promise<Ran> {
  return new Promise(resolve => {
    execFile(
      program,
      argsOf(command),
      { windowsHide: true, ...options, encoding: 'buffer' },
      (error, output, log) =>
        resolve({ isDone: error === null, output, log: log.toString() || (error?.message ?? '') }),
    )
  })
}

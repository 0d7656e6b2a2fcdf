import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/** Demuxers for plain media files. Playlists are left out: they could name other files of this machine. */
const formats = [
  'mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,mp3,wav,aac,flac,ogg,aiff,caf,mpegts,mpeg,asf,flv,gif,image2',
  'jpeg_pipe,png_pipe,webp_pipe,bmp_pipe,tiff_pipe,webp_anim',
].join()

const longestMs = 60_000
const atOnce = 3

export interface Ran {
  isDone: boolean
  output: Buffer
  log: string
}

/** Runs the FFmpeg of this machine, a few at a time. */
export class Ffmpeg {
  readonly isPresent: boolean
  private running = 0
  private readonly waiting: (() => void)[] = []

  constructor(private readonly program: string) {
    const folders = isAbsolute(program) ? [''] : (process.env.PATH ?? '').split(delimiter)
    this.isPresent = folders.some(folder => ['', '.exe'].some(end => existsSync(join(folder, program + end))))
  }

  /** Reads one file; what the output arguments send to `pipe:1` is the answer. */
  async run(input: string, before: string[], output: string[]): Promise<Ran> {
    if (this.running >= atOnce) await new Promise<void>(resolve => this.waiting.push(resolve))
    this.running++
    const options = ['-hide_banner', '-nostdin', '-protocol_whitelist', 'file', '-format_whitelist', formats]
    try {
      return await new Promise(resolve => {
        execFile(
          this.program,
          [...options, ...before, '-i', `file:${input}`, ...output],
          { encoding: 'buffer', maxBuffer: 64 * 1024 ** 2, timeout: longestMs },
          (error, stdout, stderr) => resolve({ isDone: !error, output: stdout, log: stderr.toString() }),
        )
      })
    } finally {
      this.running--
      this.waiting.shift()?.()
    }
  }
}

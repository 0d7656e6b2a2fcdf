import { type Ran, runFfmpeg } from '../../media/startFfmpeg'
import { isInstalled } from './isInstalled'

const longestMs = 60_000
const atOnce = 3

/** Runs the FFmpeg of this machine, a few at a time. */
export class Ffmpeg {
  readonly isPresent: boolean
  private running = 0
  private readonly waiting: (() => void)[] = []

  constructor(readonly program: string) {
    this.isPresent = isInstalled(program)
  }

  /** Reads one file; what the output arguments send to `pipe:1` is the answer. */
  run(input: string, before: string[], output: string[]): Promise<Ran> {
    const command = { inputs: [{ file: input, options: before }], output }
    return this.inTurn(() =>
      runFfmpeg(this.program, command, { maxBuffer: 64 * 1024 ** 2, timeout: longestMs }),
    )
  }

  async inTurn<Done>(work: () => Promise<Done>): Promise<Done> {
    if (this.running >= atOnce) await new Promise<void>(resolve => this.waiting.push(resolve))
    this.running++
    try {
      return await work()
    } finally {
      this.running--
      this.waiting.shift()?.()
    }
  }
}

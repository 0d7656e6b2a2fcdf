import { availableParallelism } from 'node:os'
import { factsIn, type MediaFacts } from '../../media/mediaFacts'
import { runFfmpeg } from '../../media/startFfmpeg'

export const probeFacts = async (ffmpeg: string, file: string): Promise<MediaFacts | null> =>
  factsIn(await describe(ffmpeg, file))

/** Length in seconds; null when the file has none, or can't be read. */
export async function probeDurationS(ffmpeg: string, file: string): Promise<number | null> {
  const durationMs = (await probeFacts(ffmpeg, file))?.durationMs
  return durationMs == null ? null : durationMs / 1000
}

/** Whether a file is whole: a truncated one does not know its length, or is too short. */
export async function hasLength(ffmpeg: string, file: string, expectedS: number): Promise<boolean> {
  const lengthS = await probeDurationS(ffmpeg, file)
  return lengthS !== null && Math.abs(lengthS - expectedS) <= 0.35
}

interface MediaStreams {
  hasPicture: boolean
  hasSound: boolean
  /** Empty without a picture. */
  videoCodec: string
}

/** What there is to see and hear in the files of a render; each is looked at once. */
export class StreamFinder {
  readonly #answers = new Map<string, Promise<MediaStreams>>()

  constructor(readonly ffmpeg: string) {}

  in(file: string): Promise<MediaStreams> {
    const answer = this.#answers.get(file) ?? describe(this.ffmpeg, file).then(said => streamsOf(said, 0))
    this.#answers.set(file, answer)
    return answer
  }

  /** Looks at a few files in each run: to start FFmpeg takes longer than to look at one. */
  async lookAt(files: readonly string[]): Promise<void> {
    const groups: string[][] = []
    for (let from = 0; from < files.length; from += filesAtOnce)
      groups.push(files.slice(from, from + filesAtOnce))
    const look = async () => {
      for (let some = groups.shift(); some; some = groups.shift()) await this.#lookAtGroup(some)
    }
    await Promise.all(Array.from({ length: availableParallelism() }, look))
  }

  async #lookAtGroup(some: readonly string[]): Promise<void> {
    const said = await describe(this.ffmpeg, ...some)
    for (const [index, file] of some.entries()) {
      const streams = streamsOf(said, index)
      // It stops at the first file that it can't read; those from there on are asked one by one.
      if (streams.hasPicture || streams.hasSound) this.#answers.set(file, Promise.resolve(streams))
    }
  }
}

const filesAtOnce = 3

function streamsOf(said: string, input: number): MediaStreams {
  const facts = factsIn(said, input)
  const { picture, hasSound = false } = facts ?? {}
  return { hasPicture: Boolean(picture), hasSound, videoCodec: picture?.codec ?? '' }
}

/** What FFmpeg says about files; it "fails" for want of an output. */
const describe = async (ffmpeg: string, ...files: string[]): Promise<string> =>
  (await runFfmpeg(ffmpeg, { inputs: files.map(file => ({ file })), output: [] })).log

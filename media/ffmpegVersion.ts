import { stat } from 'node:fs/promises'
import { runFfmpeg } from './startFfmpeg'

export interface FfmpegVersion {
  /** As it calls itself: "5.1.9-0+deb12u1", "N-109542-g5c7d1f". */
  name: string
  /** Of its filter library, which also builds without a proper version have. */
  filters: { major: number; minor: number }
}

const answers = new Map<string, Promise<FfmpegVersion | null>>()

/** Null when the program can't be started. One that was replaced meanwhile is asked anew. */
export async function ffmpegVersion(program: string): Promise<FfmpegVersion | null> {
  const changedAtMs = (await stat(program).catch(() => null))?.mtimeMs
  const key = `${program} ${changedAtMs}`
  const answer = answers.get(key) ?? ask(program)
  answers.set(key, answer)
  const version = await answer
  if (!version) answers.delete(key)
  return version
}

async function ask(program: string): Promise<FfmpegVersion | null> {
  const { isDone, output } = await runFfmpeg(program, { inputs: [], output: ['-version'] })
  if (!isDone) return null
  const said = output.toString()
  const [, major = Infinity, minor = 0] = /libavfilter\s+(\d+)\.\s*(\d+)/.exec(said)?.map(Number) ?? []
  return { name: /^ffmpeg version (\S+)/.exec(said)?.[1] ?? '', filters: { major, minor } }
}

/** The filter library of FFmpeg 7.0. */
const readsAnyOptionFromFile = 10

/** Has FFmpeg take its filter graph from a file: version 7 learned a new way, and 9 knows no other. */
export async function graphFromFile(program: string, file: string): Promise<string[]> {
  const version = await ffmpegVersion(program)
  const isNew = version !== null && version.filters.major >= readsAnyOptionFromFile
  return [isNew ? '-/filter_complex' : '-filter_complex_script', file]
}

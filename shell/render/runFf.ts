/*
 * Runs one FFmpeg process for a job and turns its end into a frame count or a StepFailure.
 * Progress arrives on stdout and messages on stderr; either one counts as a sign of life for a
 * watchdog, which kills a process that has gone silent. After the close, the exit code, the signal
 * and the last messages decide what went wrong, unless the job itself was stopped, which outranks
 * them all.
 */
import { createInterface } from 'node:readline'
import { type FfmpegCommand, startFfmpeg } from '../../media/startFfmpeg'
import { messageOf } from '../calls'
import type { ActiveRender } from './activeRender'

type FailureCode =
  'disk-full' | 'source-missing' | 'oom-suspected' | 'interrupted' | 'ffmpeg-failed' | 'stalled'

interface RenderFailure {
  code: FailureCode
  /** For people. What FFmpeg said goes to the terminal. */
  detail: string
}

/** A step that failed, and why. */
export class StepFailure extends Error {
  constructor(readonly failure: RenderFailure) {
    super(failure.detail)
  }
}

/**
 * In characters. The newest are kept, and classify searches no more than these.
 */
const keptOutput = 6000

/** Runs one FFmpeg step in the job's folder; answers how many frames it wrote. */
export async function runFf(
  job: ActiveRender,
  ffmpeg: string,
  { inputs, output }: Pick<FfmpegCommand, 'inputs' | 'output'>,
  onOutTimeUs: (us: number) => void = () => {},
): Promise<number> {
  await job.respectUserPause()
  const options = ['-y', '-v', 'warning', '-progress', 'pipe:1', '-nostats']
  const child = startFfmpeg(ffmpeg, { options, inputs, output }, job.dir)
  job.adopt(child)

  let lastBeat = Date.now()
  let stalled = false
  let tail = ''
  let frames = 0
  const watchdog = setInterval(() => {
    // A paused process is silent for good reason. Renewing the beat also gives it the whole
    // stallMs again after the pause.
    if (job.userPaused) lastBeat = Date.now()
    if (Date.now() - lastBeat <= job.timings.stallMs) return
    // Noted before the kill, as classify would take the SIGKILL for a lack of memory.
    stalled = true
    child.kill('SIGKILL')
  }, job.timings.watchMs)
  createInterface(child.stdout).on('line', line => {
    lastBeat = Date.now()
    const [name, value] = line.split('=')
    // FFmpeg reports a running total, so the last value is the count for the whole step.
    if (name === 'frame') frames = Number(value)
    // Before there is output the value can be N/A, which becomes NaN and fails this comparison, as
    // negative times do.
    if (name === 'out_time_us' && Number(value) >= 0) onOutTimeUs(Number(value))
  })
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    lastBeat = Date.now()
    tail = (tail + text).slice(-keptOutput)
  })

  try {
    await new Promise<void>((done, fail) => {
      child.once('error', error => {
        const detail = `FFmpeg could not be started (${messageOf(error)})`
        fail(new StepFailure({ code: 'ffmpeg-failed', detail }))
      })
      // Unlike 'exit', 'close' waits for the output streams to end, so the tail is complete. If
      // 'error' came first, the promise is already settled and this changes nothing.
      child.once('close', (exitCode, signal) => {
        const failure = stalled
          ? { code: 'stalled' as const, detail: 'The encoder stopped making progress.' }
          : classify(exitCode, signal, tail)
        if (failure) fail(new StepFailure(failure))
        else done()
      })
    })
  } catch (error) {
    job.throwIfStopped() // we ended it, so how it ended says nothing
    if (tail) console.error(`FFmpeg failed:\n${tail}`)
    throw error
  } finally {
    clearInterval(watchdog)
  }
  // A process can still end well after its job was stopped; the stop counts then too.
  job.throwIfStopped()
  return frames
}

/** Why a process failed; null when it did its work. */
export function classify(
  exitCode: number | null,
  signal: NodeJS.Signals | null,
  tail: string,
): RenderFailure | null {
  // FFmpeg can end well although it lost data, so these count whatever the exit code.
  if (/no space left|enospc|device full/i.test(tail))
    return { code: 'disk-full', detail: 'The disk ran out of space.' }
  if (/input\/output error|stale file handle|no such device/i.test(tail)) return unread
  if (exitCode === 0) return null
  // Asked only after the exit code: a step that ended with 0 passes despite this message.
  if (/no such file or directory/i.test(tail)) return unread
  if (signal === 'SIGKILL')
    return {
      code: 'oom-suspected',
      detail: 'The encoder was stopped by the system — likely out of memory.',
    }
  if (signal) return { code: 'interrupted', detail: `stopped (${signal})` }
  return {
    code: 'ffmpeg-failed',
    detail: 'FFmpeg could not make a part of the video. Its report is in the terminal',
  }
}

const unread: RenderFailure = {
  code: 'source-missing',
  detail: 'One of the clips could not be read to its end',
}

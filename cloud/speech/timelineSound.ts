import { availableParallelism } from 'node:os'
import { toTheClock } from '../../media/soundClock'
import { startFfmpeg } from '../../media/startFfmpeg'
import type { HeardPiece } from './heardPieces'

/** Samples a second, as speech recognition wants them. */
const sampleRate = 16_000
const samplesPerMs = sampleRate / 1000

export interface Mixing {
  ffmpeg: string
  /** Where a file lies; null when it can't be had. */
  pathOf(fileId: string): Promise<string | null>
  /** Hears of what stays silent because its file is gone, still on its way or damaged. */
  onUnread(piece: HeardPiece): void
  signal: AbortSignal
}

/**
 * What the timeline plays in a range, as one channel. The memory is shared, so that several threads listen to the same.
 */
export async function mixTimeline(
  pieces: readonly HeardPiece[],
  range: { startMs: number; endMs: number },
  { ffmpeg, pathOf, onUnread, signal }: Mixing,
): Promise<Int16Array<SharedArrayBuffer>> {
  const { startMs, endMs } = range
  const length = Math.max(0, Math.round((endMs - startMs) * samplesPerMs))
  const samples = new Int16Array(new SharedArrayBuffer(2 * length))
  const waiting = pieces.flatMap(piece => cropped(piece, range))

  async function mixNext(): Promise<void> {
    for (let piece = waiting.shift(); piece; piece = waiting.shift()) {
      signal.throwIfAborted()
      const path = await pathOf(piece.fileId)
      const isRead = path !== null && (await addPiece(piece, path))
      if (!isRead) onUnread(piece)
    }
  }
  async function addPiece(piece: HeardPiece, path: string): Promise<boolean> {
    const first = Math.round((piece.startMs - startMs) * samplesPerMs)
    const end = Math.min(samples.length, first + Math.round(piece.durationMs * samplesPerMs))
    const child = startFfmpeg(ffmpeg, readingOf(piece, path), '.')
    const stop = () => child.kill('SIGKILL')
    signal.addEventListener('abort', stop, { once: true })
    let log = ''
    child.stderr.setEncoding('utf8').on('data', (text: string) => (log = (log + text).slice(-2000)))
    const ended = new Promise<number | null>(resolve => {
      child.once('close', resolve).once('error', () => resolve(null))
    })
    let at = first
    let half: Buffer = Buffer.alloc(0)
    try {
      for await (const chunk of child.stdout as AsyncIterable<Buffer>) {
        const bytes = half.length > 0 ? Buffer.concat([half, chunk]) : chunk
        const whole = bytes.length - (bytes.length % 2)
        for (let byte = 0; byte < whole && at < end; byte += 2, at++) {
          const sum = (samples[at] ?? 0) + bytes.readInt16LE(byte)
          samples[at] = Math.max(-32_768, Math.min(32_767, sum))
        }
        half = bytes.subarray(whole)
      }
      return (await ended) === 0 || hasNoSound.test(log)
    } finally {
      signal.removeEventListener('abort', stop)
    }
  }
  await Promise.all(Array.from({ length: Math.min(8, availableParallelism()) }, mixNext))
  signal.throwIfAborted()
  return samples
}

/** FFmpeg's words for a film that is silent by nature. */
const hasNoSound = /matches no streams/

/** The part of a piece that lies in a range. */
function cropped(piece: HeardPiece, range: { startMs: number; endMs: number }): HeardPiece[] {
  const startMs = Math.max(piece.startMs, range.startMs)
  const endMs = Math.min(piece.startMs + piece.durationMs, range.endMs)
  if (endMs <= startMs) return []
  const pieceEndMs = piece.startMs + piece.durationMs
  const skippedMs = piece.reversed ? pieceEndMs - endMs : startMs - piece.startMs
  const sourceMs = piece.sourceMs + skippedMs * piece.speed
  return [{ ...piece, startMs, durationMs: endMs - startMs, sourceMs }]
}

function readingOf(piece: HeardPiece, file: string) {
  const { sourceMs, durationMs, speed, volume, reversed } = piece
  const seconds = (ms: number) => (ms / 1000).toFixed(4)
  const filters = [
    toTheClock(sampleRate),
    ...(reversed ? ['areverse'] : []),
    ...tempoFilters(speed),
    ...(volume === 1 ? [] : [`volume=${volume.toFixed(3)}`]),
  ]
  return {
    options: ['-loglevel', 'error'],
    inputs: [{ file, options: ['-vn', '-ss', seconds(sourceMs), '-t', seconds(durationMs * speed)] }],
    output: ['-map', '0:a:0', '-ac', '1', '-af', filters.join(), '-f', 's16le', 'pipe:1'],
  }
}

/** The filter's work is good from half to double speed. */
function tempoFilters(speed: number): string[] {
  if (speed === 1) return []
  const first = Math.min(2, Math.max(0.5, speed))
  return [`atempo=${first.toFixed(4)}`, ...(first === speed ? [] : tempoFilters(speed / first))]
}

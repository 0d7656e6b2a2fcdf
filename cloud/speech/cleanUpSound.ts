import createRnnoise from '@echogarden/rnnoise-wasm'
import { open, type FileHandle } from 'node:fs/promises'
import { wavHeader, wavHeaderBytes } from './wavHeader'

/** The engine knows no other rate. */
export const cleanUpRate = 48_000

export type Strength = 'light' | 'standard' | 'strong'

/** How much of the cleaned sound there is; the rest is the original, which keeps some of the room. */
const shareCleaned: Record<Strength, number> = { light: 0.85, standard: 0.95, strong: 1 }

export interface CleanUp {
  /** One channel of raw 16-bit samples at `cleanUpRate`. */
  source: string
  /** Becomes a WAV file of the same length. */
  target: string
  strength: Strength
}

export interface CleanedSound {
  durationMs: number
  /** The noise in the pauses. */
  beforeDb: number
  afterDb: number
}

const frameSamples = 480
const framesAtOnce = 2000

/** Takes the noise out of a voice, piece by piece, so that a long take needs no more memory than a short one. */
export async function cleanUpSound({ source, target, strength }: CleanUp): Promise<CleanedSound> {
  const clean = await frameCleaner(shareCleaned[strength])
  const before: number[] = []
  const after: number[] = []
  const [input, output] = [await open(source), await open(target, 'w', 0o600)]
  try {
    const { size } = await input.stat()
    await output.write(wavHeader(cleanUpRate, size))
    let isFirst = true
    for await (const frames of piecesOf(input)) {
      const cleaned = new Int16Array(frames.length)
      for (let at = 0; at < frames.length; at += frameSamples) {
        const frame = frames.subarray(at, at + frameSamples)
        before.push(levelDb(frame))
        cleaned.set(clean(frame), at)
        after.push(levelDb(cleaned.subarray(at, at + frameSamples)))
      }
      // What comes out is one frame late: the first one is from before the beginning.
      await output.write(bytesOf(isFirst ? cleaned.subarray(frameSamples) : cleaned))
      isFirst = false
    }
    await output.write(bytesOf(clean(new Int16Array(frameSamples))))
    await output.truncate(wavHeaderBytes + size)
    return {
      durationMs: Math.round((size * 1000) / 2 / cleanUpRate),
      beforeDb: noiseFloorDb(before),
      afterDb: noiseFloorDb(after.slice(1)),
    }
  } finally {
    await Promise.all([input.close(), output.close()])
  }
}

/** Cleans one frame after another; each call answers the frame of the call before it. */
async function frameCleaner(share: number): Promise<(frame: Int16Array) => Int16Array> {
  const engine = await createRnnoise()
  const state = engine._rnnoise_create(0)
  const place = engine._malloc(4 * frameSamples)
  let earlier = new Int16Array(frameSamples)
  return frame => {
    const original = earlier
    earlier = new Int16Array(frame)
    engine.HEAPF32.set(frame, place / 4)
    engine._rnnoise_process_frame(state, place, place)
    const cleaned = engine.HEAPF32.subarray(place / 4, place / 4 + frameSamples)
    return original.map((sample, index) => {
      const mixed = share * (cleaned[index] ?? 0) + (1 - share) * sample
      return Math.max(-32_768, Math.min(32_767, mixed))
    })
  }
}

/** Whole frames of a file; the last piece is filled up with silence. */
async function* piecesOf(file: FileHandle): AsyncGenerator<Int16Array> {
  const size = 2 * frameSamples * framesAtOnce
  for (;;) {
    const piece = Buffer.alloc(size)
    let length = 0
    while (length < size) {
      const { bytesRead } = await file.read(piece, length, size - length)
      if (bytesRead === 0) break
      length += bytesRead
    }
    if (length === 0) return
    const frames = Math.ceil(length / 2 / frameSamples)
    yield new Int16Array(piece.buffer, piece.byteOffset, frames * frameSamples)
  }
}

const bytesOf = (samples: Int16Array) =>
  new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength)

const silentDb = -90

function levelDb(frame: Int16Array): number {
  const power = frame.reduce((sum, sample) => sum + sample ** 2, 0) / frame.length
  return Math.max(silentDb, 10 * Math.log10(power / 32_768 ** 2))
}

/** The level that a tenth of the sound stays below: what is heard in its pauses. */
function noiseFloorDb(levels: number[]): number {
  const sorted = levels.toSorted((a, b) => a - b)
  return Math.round(10 * (sorted[Math.floor(sorted.length / 10)] ?? silentDb)) / 10
}

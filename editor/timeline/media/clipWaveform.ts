import { shallowRef, type ShallowRef } from 'vue'
import { times } from '../../model/numbers'
import { backgroundGate } from '../../services/backgroundWork'
import { decodeAudio, fitsIntoMemory } from './decodeAudio'
import { fetchMediaBytes } from './mediaFetch'
import { openMediaFile } from './mediaFile'
import { queueMediaJob } from './mediaJobs'
import { openSoundPieces, type PieceReader } from './soundPieces'

export type Peaks = readonly number[]

const WAVEFORM_PEAKS = 400
/** Files beyond either are heard in short pieces instead of being decoded whole. */
const MAX_WHOLE_BYTES = 64 * 1024 ** 2
const MAX_WHOLE_S = 10 * 60
/** Decoded samples at the start of a piece that still ring from the cut. */
const RINGING_SAMPLES = 1024
/** Reading one piece is mostly waiting. */
const PIECES_AT_ONCE = 8

const cache = new Map<string, ShallowRef<Peaks>>()

/** The loudness of a source in 400 steps from 0 to 1, worked out in the background; empty until then. */
export function useClipWaveform(url: string | null | undefined): Readonly<ShallowRef<Peaks>> {
  if (!url) return shallowRef([])
  const known = cache.get(url)
  if (known) return known
  const peaks = shallowRef<Peaks>([])
  cache.set(url, peaks)
  queueMediaJob(async () => {
    peaks.value = await computeWaveformPeaks(url)
  })
  return peaks
}

export function clearWaveformCache(): void {
  cache.clear()
}

async function computeWaveformPeaks(url: string): Promise<Peaks> {
  if (await fitsIntoMemory(url, MAX_WHOLE_BYTES, MAX_WHOLE_S)) {
    const bytes = await fetchMediaBytes(url)
    if (!bytes) return []
    const sound = await decodeAudio(bytes).catch(() => null)
    return sound ? peaksOf(sound.getChannelData(0)) : times(WAVEFORM_PEAKS, () => 0)
  }
  const file = await openMediaFile(url)
  const readPiece = file && (await openSoundPieces(file))
  return readPiece ? peaksOfPieces(readPiece) : []
}

/** The loudest sample of each of 400 equal windows, relative to the loudest of all. */
export function peaksOf(samples: Float32Array): Peaks {
  const window = Math.max(1, Math.floor(samples.length / WAVEFORM_PEAKS))
  return relative(times(WAVEFORM_PEAKS, k => loudest(samples.subarray(k * window, (k + 1) * window))))
}

async function peaksOfPieces(readPiece: PieceReader): Promise<Peaks> {
  async function peakAt(k: number): Promise<number> {
    const piece = await readPiece((k + 0.5) / WAVEFORM_PEAKS)
    const sound = await decodeAudio(piece.buffer).catch(() => null)
    return sound ? loudest(sound.getChannelData(0).subarray(RINGING_SAMPLES)) : 0
  }
  const peaks: number[] = []
  while (peaks.length < WAVEFORM_PEAKS) {
    await backgroundGate()
    peaks.push(...(await Promise.all(times(PIECES_AT_ONCE, i => peakAt(peaks.length + i)))))
  }
  return relative(peaks)
}

function loudest(samples: Float32Array): number {
  let peak = 0
  for (const sample of samples) peak = Math.max(peak, Math.abs(sample))
  return peak
}

function relative(peaks: number[]): Peaks {
  const highest = Math.max(1e-4, ...peaks)
  return peaks.map(peak => peak / highest)
}

import { times } from '../../model/numbers'
import { askOnce } from '../../services/askOnce'
import { playableUrl } from '../../services/mediaAddress'
import { fetchMediaBytes } from './mediaFetch'
import { openMediaFile } from './mediaFile'
import type { DecodedPiece } from './mixWorker'
import { mp3Pieces, type Mp3Piece } from './mp3Pieces'

const MAX_ENCODED_BYTES = 512 * 1024 ** 2
/** Decoded sound takes some 20 MB a minute. */
const MAX_DECODED_S = 30 * 60

export interface MonoSamples {
  samples: Float32Array<ArrayBuffer>
  /** That of the decoding context, whatever the file's own is. */
  sampleRate: number
}

/** Beats and peaks need no more, and a long track is mixed in a moment. Whole samples come every 10 ms. */
const ANALYSIS_RATE = 16_000

/** By sample rate. They only decode, and never open a sound device. */
const decoders = new Map<number, OfflineAudioContext>()

export function decodeAudio(bytes: ArrayBuffer, sampleRate = 44_100): Promise<AudioBuffer> {
  const decoder = decoders.get(sampleRate) ?? new OfflineAudioContext(1, 1, sampleRate)
  decoders.set(sampleRate, decoder)
  return decoder.decodeAudioData(bytes)
}

/** The whole sound of a file mixed to one channel; null when it can't be had or would not fit into memory. */
export async function decodeToMono(url: string): Promise<MonoSamples | null> {
  try {
    if (!(await fitsIntoMemory(url, MAX_ENCODED_BYTES, MAX_DECODED_S))) return null
    const bytes = await fetchMediaBytes(url)
    const samples = bytes && (await decodePieces(mp3Pieces(bytes) ?? [{ bytes, leadS: 0 }]))
    return samples?.length ? { samples, sampleRate: ANALYSIS_RATE } : null
  } catch {
    return null
  }
}

/** The page only hands the sound on: decoders and a worker do what takes time. */
async function decodePieces(pieces: readonly Mp3Piece[]): Promise<Float32Array<ArrayBuffer>> {
  const decoded = await Promise.all(
    pieces.map(async ({ bytes, leadS }): Promise<DecodedPiece> => {
      const sound = await decodeAudio(bytes, ANALYSIS_RATE)
      const channels = times(sound.numberOfChannels, i => sound.getChannelData(i))
      return { channels, leadSamples: Math.floor(leadS * ANALYSIS_RATE) }
    }),
  )
  const buffers = decoded.flatMap(({ channels }) => channels.map(({ buffer }) => buffer))
  const worker = new Worker(new URL('./mixWorker.ts', import.meta.url), { type: 'module' })
  return askOnce(worker, decoded, buffers)
}

/** Looks at a file's size and length without reading it. */
export async function fitsIntoMemory(url: string, maxBytes: number, maxSeconds: number): Promise<boolean> {
  const file = await openMediaFile(url)
  if (file && file.size > maxBytes) return false
  const seconds = await mediaSeconds(playableUrl(url))
  // Files that don't tell their length are judged by their size alone.
  return seconds === null || seconds <= maxSeconds
}

function mediaSeconds(address: string): Promise<number | null> {
  return new Promise(resolve => {
    const probe = new Audio()
    const answer = () => {
      const { duration } = probe
      clearTimeout(timeout)
      probe.removeAttribute('src')
      resolve(Number.isFinite(duration) ? duration : null)
    }
    const timeout = setTimeout(answer, 5000)
    probe.addEventListener('loadedmetadata', answer, { once: true })
    probe.addEventListener('error', answer, { once: true })
    probe.preload = 'metadata'
    probe.src = address
  })
}

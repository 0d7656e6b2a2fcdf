import { shallowRef, type ShallowRef } from 'vue'
import { times } from '../../model/numbers'
import { backgroundGate } from '../../services/backgroundWork'
import { currentEditorShell } from '../../services/editorShell'
import { lookIntoMedia } from '../../services/mediaLook'
import { decodeAudio, fitsIntoMemory } from './decodeAudio'
import { footageDetails } from './footageDetails'
import { fetchMediaBytes } from './mediaFetch'
import { openMediaFile } from './mediaFile'
import { openSoundPieces, type SoundPieces } from './soundPieces'

export type Peaks = readonly number[]

/** At least, however short a source is. */
const WAVEFORM_PEAKS = 400
/** So many that a click is seen by itself also when a second fills the screen. */
const PEAKS_PER_SECOND = 100
/** Files beyond either are heard in short pieces instead of being decoded whole. */
const MAX_WHOLE_BYTES = 64 * 1024 ** 2
const MAX_WHOLE_S = 10 * 60
/** So much the shell hears in a second or two. */
const SHELL_PIECE_MS = 10 * 60_000

const waveforms = footageDetails<number>((url, show) =>
  computeWaveformPeaks(url, peaks => show(relative(peaks))),
)

/** The loudness of a source in equal steps, from 0 to 1, worked out in the background; empty until then. */
export function useClipWaveform(url: string | null | undefined): Readonly<ShallowRef<Peaks>> {
  return url ? waveforms.detailsOf(url) : shallowRef([])
}

export function clearWaveformCache(): void {
  waveforms.close()
}

async function* computeWaveformPeaks(url: string, show: (peaks: Peaks) => void) {
  if (await fitsIntoMemory(url, MAX_WHOLE_BYTES, MAX_WHOLE_S)) {
    const bytes = await fetchMediaBytes(url)
    if (!bytes) return
    const sound = await decodeAudio(bytes).catch(() => null)
    const count = Math.max(WAVEFORM_PEAKS, Math.round((sound?.duration ?? 0) * PEAKS_PER_SECOND))
    return show(sound ? peaksOf(sound.getChannelData(0), count) : times(count, () => 0))
  }
  const file = await openMediaFile(url)
  const pieces = file && (await openSoundPieces(file))
  yield* pieces ? hearPieces(pieces, show) : hearByShell(url, show)
}

/** The loudest sample of each of so many equal windows. */
export function peaksOf(samples: Float32Array, count: number): Peaks {
  const window = Math.max(1, Math.floor(samples.length / count))
  return times(count, k => loudest(samples.subarray(k * window, (k + 1) * window)))
}

/** Shows what is known after each piece: a long film takes its time. */
async function* hearPieces(pieces: SoundPieces, show: (peaks: Peaks) => void) {
  const peaks: number[] = []
  let perPiece = 0
  for (let index = 0; index < pieces.count; index++) {
    await backgroundGate()
    const { buffer } = await pieces.read(index)
    const sound = await decodeAudio(buffer).catch(() => null)
    const samples = sound?.getChannelData(0).subarray(index > 0 ? pieces.leadSamples : 0)
    const seconds = (samples?.length ?? 0) / (sound?.sampleRate ?? 1)
    const count = samples ? Math.round(seconds * PEAKS_PER_SECOND) : perPiece
    perPiece ||= count
    peaks.push(...(samples ? peaksOf(samples, count) : times(count, () => 0)))
    const unheard = (pieces.count - index - 1) * perPiece
    show([...peaks, ...times(unheard, () => 0)])
    yield
  }
}

/** For what this page can't enter in the middle, such as the recordings of screens. */
async function* hearByShell(url: string, show: (peaks: Peaks) => void) {
  const listen = currentEditorShell()?.listenToMedia
  const durationMs = (listen && (await lookIntoMedia(url, 0))?.durationMs) ?? 0
  const peaks = times(Math.ceil((durationMs / 1000) * PEAKS_PER_SECOND), () => 0)
  for (let fromMs = 0; listen && fromMs < durationMs; fromMs += SHELL_PIECE_MS) {
    await backgroundGate()
    const heard = await listen(url, fromMs, SHELL_PIECE_MS)
    if (!heard) throw new Error('The shell can’t hear the file.')
    const first = (fromMs / 1000) * PEAKS_PER_SECOND
    heard.slice(0, peaks.length - first).forEach((peak, i) => (peaks[first + i] = peak))
    show(peaks)
    yield
  }
}

function loudest(samples: Float32Array): number {
  let peak = 0
  for (const sample of samples) peak = Math.max(peak, Math.abs(sample))
  return peak
}

function relative(peaks: Peaks): Peaks {
  const highest = peaks.reduce((most, peak) => Math.max(most, peak), 1e-4)
  return peaks.map(peak => peak / highest)
}

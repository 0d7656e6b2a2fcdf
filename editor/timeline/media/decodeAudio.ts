import { playableUrl } from '../../services/mediaAddress'
import { fetchMediaBytes } from './mediaFetch'
import { openMediaFile } from './mediaFile'

const MAX_ENCODED_BYTES = 512 * 1024 ** 2
/** Decoded sound takes some 20 MB a minute. */
const MAX_DECODED_S = 30 * 60

export interface MonoSamples {
  samples: Float32Array
  /** That of the decoding context, whatever the file's own is. */
  sampleRate: number
}

/** Only decodes; it never opens a sound device. */
let audioDecodeContext: OfflineAudioContext | undefined

export function decodeAudio(bytes: ArrayBuffer): Promise<AudioBuffer> {
  audioDecodeContext ??= new OfflineAudioContext(1, 1, 44_100)
  return audioDecodeContext.decodeAudioData(bytes)
}

/** The whole sound of a file mixed to one channel; null when it can't be had or would not fit into memory. */
export async function decodeToMono(url: string): Promise<MonoSamples | null> {
  try {
    if (!(await fitsIntoMemory(url, MAX_ENCODED_BYTES, MAX_DECODED_S))) return null
    const bytes = await fetchMediaBytes(url)
    const sound = bytes && (await decodeAudio(bytes))
    if (!sound || sound.length === 0 || sound.numberOfChannels === 0) return null
    return { samples: mixed(sound), sampleRate: sound.sampleRate }
  } catch {
    return null
  }
}

function mixed(sound: AudioBuffer): Float32Array {
  const samples = new Float32Array(sound.length)
  for (let channel = 0; channel < sound.numberOfChannels; channel++) {
    const data = sound.getChannelData(channel)
    for (let i = 0; i < samples.length; i++) samples[i] = (samples[i] ?? 0) + (data[i] ?? 0)
  }
  return samples.map(sum => sum / sound.numberOfChannels)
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

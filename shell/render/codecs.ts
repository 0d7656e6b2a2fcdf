import { runFfmpeg } from '../../media/startFfmpeg'
import type { RenderAudioFormat, RenderContainer } from '../../bridge/renderPlan'

export interface AudioCodec {
  args: string[]
  extension: string
  encoder: string
}

/** For an output without picture. */
export const AUDIO_CODECS: Readonly<Record<RenderAudioFormat, AudioCodec>> = {
  m4a: { args: ['-c:a', 'aac'], extension: 'm4a', encoder: 'aac' },
  mp3: { args: ['-c:a', 'libmp3lame'], extension: 'mp3', encoder: 'libmp3lame' },
  wav: { args: ['-c:a', 'pcm_s16le'], extension: 'wav', encoder: 'pcm_s16le' },
  flac: { args: ['-c:a', 'flac'], extension: 'flac', encoder: 'flac' },
}

/** For the sound of a video. */
export function audioForContainer(container: RenderContainer, bitrate: number): AudioCodec {
  if (container !== 'webm')
    return { args: ['-c:a', 'aac', '-b:a', String(bitrate)], extension: 'm4a', encoder: 'aac' }
  const args = ['-c:a', 'libopus', '-b:a', String(Math.min(bitrate, 192_000))]
  return { args, extension: 'webm', encoder: 'libopus' }
}

/** Players guess the colours of untagged files by their size, and guess wrong. */
export const colours = [
  '-colorspace',
  'bt709',
  '-color_primaries',
  'bt709',
  '-color_trc',
  'bt709',
  '-color_range',
  'tv',
]

export function videoCodecArgs(container: RenderContainer, bitrate: number, encoder: string): string[] {
  const rate = ['-b:v', String(bitrate), '-pix_fmt', 'yuv420p', ...colours]
  if (container === 'webm')
    return ['-c:v', encoder, '-row-mt', '1', '-deadline', 'good', '-cpu-used', '4', ...rate]
  const timescale = container === 'mkv' ? [] : ['-video_track_timescale', '90000']
  return ['-c:v', encoder, ...(encoderSettings[encoder] ?? []), ...rate, ...timescale]
}

const encoderSettings: Readonly<Record<string, string[]>> = {
  h264_videotoolbox: ['-allow_sw', '1'],
  // Half the time of the default preset; at export bitrates the difference can't be seen.
  libx264: ['-preset', 'veryfast'],
}

/** The system's own H.264 encoder first; the software one works everywhere. */
const h264Encoders = [
  { darwin: 'h264_videotoolbox', win32: 'h264_mf' }[process.platform as string] ?? 'libopenh264',
  'libx264',
]

/** The first H.264 encoder that really works here: one can be built in and still lack its hardware. */
export async function h264Encoder(ffmpeg: string): Promise<string> {
  for (const encoder of h264Encoders) {
    if (await canEncode(ffmpeg, encoder)) return encoder
  }
  answers.clear() // the next film may come after what is missing
  throw new Error(
    'This FFmpeg can’t write H.264. Install OpenH264 (on Fedora: sudo dnf install openh264) or an FFmpeg with libx264, then export again.',
  )
}

const answers = new Map<string, Promise<boolean>>()

function remembered(key: string, ask: () => Promise<boolean>): Promise<boolean> {
  const answer = answers.get(key) ?? ask()
  answers.set(key, answer)
  return answer
}

function canEncode(ffmpeg: string, encoder: string): Promise<boolean> {
  return remembered(`${ffmpeg} encodes ${encoder}`, async () => {
    const inputs = [{ generated: 'color=size=640x360:rate=30:duration=0.1' }]
    const output = ['-c:v', encoder, '-pix_fmt', 'yuv420p', '-f', 'null', '-']
    return (await runFfmpeg(ffmpeg, { inputs, output })).isDone
  })
}

export function encoderAvailable(ffmpeg: string, name: string): Promise<boolean> {
  return remembered(`${ffmpeg} has ${name}`, async () => {
    const { output } = await runFfmpeg(ffmpeg, { inputs: [], output: ['-h', `encoder=${name}`] })
    return output.includes(`Encoder ${name} `)
  })
}

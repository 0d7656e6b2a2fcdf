import type { Cloud } from '../cloud'
import type { FileRow } from '../files/records'
import { Refusal } from '../refusal'

interface MediaFacts {
  width: number | null
  height: number | null
  fps: number | null
  durationMs: number | null
  hasAudio: boolean
  title: string | null
  artist: string | null
}

/** What FFmpeg tells of a media file, asked once per file. */
export async function factsOf(cloud: Cloud, file: FileRow): Promise<MediaFacts> {
  if (file.facts) return JSON.parse(file.facts) as MediaFacts
  if (!cloud.ffmpeg.isPresent)
    throw new Refusal(501, 'FFmpeg was not found on this computer, so media files can’t be examined.')
  const { log } = await cloud.ffmpeg.run(cloud.blobs.pathOf(file.blob), [], [])
  const facts = readFacts(log, file.mimeType.startsWith('image/'))
  if (!facts) throw new Refusal(422, `“${file.displayName}” is not a media file that can be read.`)
  cloud.db.run(
    'UPDATE files SET facts = ? WHERE id = ? AND blob = ?',
    JSON.stringify(facts),
    file.id,
    file.blob,
  )
  return facts
}

/** Reads the lines in which FFmpeg describes its input; null when it found no stream. */
export function readFacts(log: string, isStill: boolean): MediaFacts | null {
  const streams = log.split('\n').filter(line => /^ *Stream #/.test(line))
  const video = streams.find(line => line.includes(' Video: ') && !line.includes('(attached pic)'))
  const hasAudio = streams.some(line => line.includes(' Audio: '))
  if (!video && !hasAudio) return null
  const [, width, height] = /, (\d+)x(\d+)/.exec(video ?? '') ?? []
  const isTurned = video !== undefined && /rotation of -?(90|270)\./.test(log)
  const size = [numberOr(width), numberOr(height)]
  if (isTurned) size.reverse()
  return {
    width: size[0] ?? null,
    height: size[1] ?? null,
    fps: isStill ? null : numberOr(/, ([\d.]+) fps/.exec(video ?? '')?.[1]),
    durationMs: isStill ? null : durationMs(log),
    hasAudio,
    title: tag(log, 'title'),
    artist: tag(log, 'artist'),
  }
}

function durationMs(log: string): number | null {
  const [, hours, minutes, seconds] = /Duration: (\d+):(\d+):([\d.]+)/.exec(log) ?? []
  if (!seconds) return null
  return Math.round((Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000)
}

const tag = (log: string, name: string): string | null =>
  new RegExp(`^ *${name} *: (.+)$`, 'im').exec(log)?.[1]?.trim() ?? null

const numberOr = (text: string | undefined): number | null => (text ? Number(text) : null)

import { endOfLastPacketMs } from '../../media/lastPacket'
import { factsIn, type PictureFacts } from '../../media/mediaFacts'
import type { Cloud } from '../cloud'
import type { FileRow } from '../files/records'
import { Refusal } from '../refusal'

interface FileFacts {
  width: number | null
  height: number | null
  fps: number | null
  durationMs: number | null
  hasAudio: boolean
  title: string | null
  artist: string | null
  /** What an export must know of a film that browsers can't open. */
  colours: Pick<PictureFacts, 'alpha' | 'matrix' | 'hdr'>
}

/** What FFmpeg tells of a media file, asked once per file. */
export async function factsOf(cloud: Cloud, file: FileRow): Promise<FileFacts> {
  const known = file.facts ? (JSON.parse(file.facts) as Partial<FileFacts>) : {}
  if (known.colours) return known as FileFacts // earlier versions did not look at them
  if (!cloud.ffmpeg.isPresent)
    throw new Refusal(501, 'FFmpeg was not found on this computer, so media files can’t be examined.')
  const path = cloud.blobs.pathOf(file.blob)
  const isStill = file.mimeType.startsWith('image/')
  const { log } = await cloud.ffmpeg.run(path, [], [])
  const facts = readFacts(log, isStill)
  if (!facts) throw new Refusal(422, `“${file.displayName}” is not a media file that can be read.`)
  if (!isStill)
    facts.durationMs ??= await cloud.ffmpeg.inTurn(() => endOfLastPacketMs(cloud.ffmpeg.program, path))
  cloud.db.run(
    'UPDATE files SET facts = ? WHERE id = ? AND blob = ?',
    JSON.stringify(facts),
    file.id,
    file.blob,
  )
  return facts
}

/** Null when FFmpeg found nothing to see or hear. */
function readFacts(log: string, isStill: boolean): FileFacts | null {
  const facts = factsIn(log)
  if (!facts) return null
  const { picture, hasSound, durationMs, title, artist } = facts
  const { alpha, matrix, hdr } = picture ?? {}
  return {
    width: picture?.width || null,
    height: picture?.height || null,
    fps: isStill ? null : (picture?.fps ?? null),
    durationMs: isStill ? null : durationMs,
    hasAudio: hasSound,
    title,
    artist,
    colours: { alpha, matrix, hdr },
  }
}

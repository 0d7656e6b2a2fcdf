import { heardPieces, type PayloadClip } from './heardPieces'
import { isMusic } from './musicalSound'
import { mixTimeline, type Mixing } from './timelineSound'

/** Of a song, its middle gives it away. */
const judgedMs = 20_000

/** Music would drown the words of the other clips. What belongs to a picture is always listened to. */
export async function withoutMusic(clips: readonly PayloadClip[], mixing: Mixing): Promise<PayloadClip[]> {
  /** Of each file, by its longest clip: a take may be in hundreds of pieces. */
  const verdicts = new Map<string | undefined | null, boolean>()
  const sounds = clips.filter(({ mimeType }) => mimeType?.startsWith('audio/'))
  for (const clip of sounds.toSorted((a, b) => b.durationMs - a.durationMs)) {
    const pieces = heardPieces(clip)
    if (pieces.length === 0 || verdicts.has(clip.orgFileId)) continue
    const startMs = clip.startMs + Math.max(0, clip.durationMs - judgedMs) / 2
    const range = { startMs, endMs: startMs + Math.min(judgedMs, clip.durationMs) }
    verdicts.set(clip.orgFileId, isMusic(await mixTimeline(pieces, range, mixing)))
  }
  return clips.filter(({ orgFileId }) => !verdicts.get(orgFileId))
}

import { DEFAULT_STILL_MS } from '../../model/limits'
import { clipEndMs, isAudioMime, isImageMime } from '../../model/media'
import type { CompositionStore } from '../../model/store'
import type { EditorClip, EditorTrack, MediaItem, ShelfItem } from '../../model/types'

/**
 * The preferred layer when it is free there, else the first free one of the kind that is switched on, else a new one.
 * On the magnetic layer a clip would not stay at its time, so that one is taken only when it is preferred.
 */
export function pickTrackWithRoom(
  comp: CompositionStore,
  kind: 'video' | 'audio',
  preferred: EditorTrack | null,
  atMs: number,
  lengthMs: number,
): EditorTrack | null {
  const hasRoom = (track: EditorTrack) => comp.hasRoomAt(track.id, atMs, lengthMs)
  if (preferred && hasRoom(preferred)) return preferred
  const free = comp.composition.tracks.find(
    track => track.kind === kind && !track.disabled && !(track.isMain && comp.snapModeOn()) && hasRoom(track),
  )
  return free ?? comp.addTrack(kind, { autoCreated: true }) ?? preferred
}

/** A layer on which sound can begin at that time, the first one if possible. */
export function soundTrackWithRoom(
  comp: CompositionStore,
  atMs: number,
  lengthMs: number,
  preferred: EditorTrack = comp.ensureAudioTrack(),
): EditorTrack {
  return pickTrackWithRoom(comp, 'audio', preferred, atMs, lengthMs) ?? preferred
}

/** How long a shelf item will be on the timeline. */
export function lengthOnTimeline({
  mimeType,
  durationMs,
}: Pick<ShelfItem, 'mimeType' | 'durationMs'>): number {
  return isImageMime(mimeType) ? DEFAULT_STILL_MS : durationMs || DEFAULT_STILL_MS
}

/** Puts media where it was dropped, or near it: sound on a layer for sound, the rest on one for pictures. */
export function placeDropped(
  comp: CompositionStore,
  media: MediaItem,
  target: EditorTrack,
  atMs: number,
): EditorClip | null {
  return comp.asOneStep(() => {
    const kind = isAudioMime(media.mimeType) ? 'audio' : 'video'
    const fallback = () => (kind === 'audio' ? comp.ensureAudioTrack() : comp.mainTrack)
    const preferred = target.kind === kind ? target : fallback()
    const track = pickTrackWithRoom(comp, kind, preferred, atMs, lengthOnTimeline(media))
    return track && comp.addFileClip(track.id, media, atMs)
  })
}

/** Puts media one after another. Where the first has no room, the others follow it to its layer. */
export function placeInRow(
  comp: CompositionStore,
  media: readonly MediaItem[],
  { track, atMs }: { track: EditorTrack; atMs: number },
): EditorClip[] {
  let target = track
  let cursorMs = Math.round(atMs)
  return media.flatMap(item => {
    const clip = placeDropped(comp, item, target, cursorMs)
    if (!clip) return []
    cursorMs = clipEndMs(clip)
    const layer = comp.composition.tracks.find(({ id }) => id === clip.trackId)
    if (layer?.kind === target.kind) target = layer
    return [clip]
  })
}

/** Puts a take or a seed at the playhead without cutting into what is there. */
export function placeAtPlayhead(
  comp: CompositionStore,
  media: MediaItem,
  kind: 'audio' | 'video',
  playheadMs: number,
): EditorClip | null {
  return comp.asOneStep(() => {
    if (kind === 'audio') {
      const track = soundTrackWithRoom(comp, playheadMs, lengthOnTimeline(media))
      return comp.addFileClip(track.id, media, playheadMs)
    }
    const main = comp.mainTrack
    if (!main) return null
    if (comp.clipsOf(main.id).length === 0) return comp.addFileClip(main.id, media)
    return comp.addFileClip((comp.addTrack('video') ?? main).id, media, playheadMs)
  })
}

import { ref } from 'vue'
import { clipEndMs, isAudioMime } from '../../model/media'
import { clockLabel } from '../../model/time'
import type { EditorTrack, ShelfItem } from '../../model/types'
import type { LibraryDragData } from '../../panels/library/libraryItems'
import type { MusicTrack } from '../../services/contentApi'
import type { EditorContext } from '../editorContext'
import { mediaOf } from '../mediaShelf'
import type { Notices } from '../notices/useNotices'
import { keepFile } from './keepingFiles'
import { pickTrackWithRoom, placeAtPlayhead, placeDropped } from './placing'

/** A finished take of the recorder. */
export interface RecordedMedia {
  blob: Blob
  objectUrl: string
  mimeType: string
  durationMs: number
  kind: 'audio' | 'video'
  filename: string
  hasAudio: boolean
}

/** Puts what the library, the stage and the recorder offer into the project. */
export function useMediaAdding(
  { comp, playback, shelf, showToast, props, projectMark }: EditorContext,
  notices: Notices,
  pageUrlOf: (bytes: Blob) => string,
) {
  const isTakeUploading = ref(false)

  async function addRecordedMedia(take: RecordedMedia): Promise<void> {
    const { blob, objectUrl, mimeType, kind, filename } = take
    const isVoice = kind === 'audio'
    const isStillOpen = projectMark()
    isTakeUploading.value = true
    const { media, isSafe, uploadFailed } = await keepFile(props, notices, {
      bytes: blob,
      name: filename,
      mimeType,
      url: objectUrl,
      idSuffix: Math.round(take.durationMs),
      extra: {
        durationMs: take.durationMs,
        label: isVoice ? 'Voiceover' : 'Recording',
        ...(!isVoice && !take.hasAudio && { hasAudio: false }),
      },
    }).finally(() => (isTakeUploading.value = false))
    if (!isStillOpen()) return
    shelf.add(media)
    placeAtPlayhead(comp, media, kind, playback.playheadMs.value)
    if (!uploadFailed) {
      showToast(isVoice ? '🎙️ Voiceover added to your timeline' : '🎬 Recording added to your timeline')
    } else if (isSafe) showToast('Recording kept safe on this device — the upload will retry', 'info')
    else showToast('Recording added — but the upload failed, so export may skip it', 'warning')
  }

  async function addCapturedFrame({ blob, atMs }: { blob: Blob; atMs: number }): Promise<void> {
    const isStillOpen = projectMark()
    const time = clockLabel(atMs)
    const { media, isSafe, uploadFailed } = await keepFile(props, notices, {
      bytes: blob,
      name: `frame-${time.replace(/\D/g, '')}.png`,
      mimeType: 'image/png',
      url: pageUrlOf(blob),
      idSuffix: blob.size,
      extra: { label: `Frame ${time}` },
    })
    if (!isStillOpen()) return
    shelf.add(media)
    if (uploadFailed && !isSafe) {
      showToast('Frame saved — the upload failed, so export may skip it', 'warning')
    } else showToast('📸 Frame saved to your media')
  }

  /** What clicks put in while the playhead stood still. */
  let row: { playheadMs: number; clipIds: string[] } = { playheadMs: 0, clipIds: [] }

  /** Items clicked one after another line up in that order, for as long as the playhead stays. */
  function placeInRow(trackId: string): number {
    const playheadMs = playback.playheadMs.value
    if (row.playheadMs !== playheadMs) row = { playheadMs, clipIds: [] }
    const last = row.clipIds.map(id => comp.clipById(id)).findLast(clip => clip?.trackId === trackId)
    return last ? clipEndMs(last) : playheadMs
  }

  function addShelfItemAtPlayhead(item: ShelfItem): void {
    const isSound = isAudioMime(item.mimeType)
    comp.asOneStep(() => {
      const track = isSound ? comp.ensureAudioTrack() : comp.mainTrack
      if (!track) return
      const clip = comp.addFileClip(track.id, mediaOf(shelf.knownItem(item)), placeInRow(track.id))
      row.clipIds.push(clip.id)
    })
    showToast(isSound ? 'Added to the audio layer' : 'Added to the timeline')
  }

  async function addMusicTrack(track: MusicTrack): Promise<void> {
    await placeMusic(track, playback.playheadMs.value, null)
    showToast(`♫ ${track.name} added`)
  }

  async function placeMusic(track: MusicTrack, atMs: number, target: EditorTrack | null): Promise<void> {
    const isStillOpen = projectMark()
    const { trackId, name, durationSeconds = 0 } = track
    const srcUrl = (await props.resolveTrackUrl?.(trackId).catch(() => null)) ?? ''
    if (!isStillOpen()) return
    const durationMs = durationSeconds * 1000
    const media = { orgFileId: `music:${trackId}`, srcUrl, mimeType: 'audio/mpeg', durationMs, label: name }
    comp.asOneStep(() => {
      const preferred = target ?? comp.ensureAudioTrack()
      const free = pickTrackWithRoom(comp, 'audio', preferred, atMs, durationMs) ?? preferred
      comp.addFileClip(free.id, media, atMs)
    })
  }

  function dropLibraryItem(drop: { track: EditorTrack; atMs: number; data: string }): void {
    const dropped = parsedDrag(drop.data)
    const atMs = Math.max(0, drop.atMs)
    if (dropped?.kind === 'file')
      placeDropped(comp, mediaOf(shelf.knownItem(dropped.media)), drop.track, atMs)
    if (dropped?.kind === 'music' && drop.track.kind === 'audio') {
      void placeMusic(dropped.track, atMs, drop.track)
    }
  }

  return {
    isTakeUploading,
    addRecordedMedia,
    addCapturedFrame,
    addShelfItemAtPlayhead,
    addMusicTrack,
    dropLibraryItem,
  }
}

/** Null for what was not dragged out of the library. */
function parsedDrag(data: string): LibraryDragData | null {
  try {
    const parsed = JSON.parse(data) as LibraryDragData | null
    const isWhole =
      (parsed?.kind === 'file' && typeof parsed.media?.orgFileId === 'string') ||
      (parsed?.kind === 'music' && typeof parsed.track?.trackId === 'string') ||
      parsed?.kind === 'ai'
    return isWhole ? parsed : null
  } catch {
    return null
  }
}

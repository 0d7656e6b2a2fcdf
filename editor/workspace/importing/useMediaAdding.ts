/*
 * Turns recordings, captured frames, library clicks and library drops into shelf items and clips.
 * New bytes are first kept through keepFile or keepTake, and only the media that comes back is
 * added; library items go straight to a slot, a row or a free layer. Edits that belong together
 * run inside comp.asOneStep, so that one undo removes them. The row of clicked clips is state
 * shared between clicks and holds only while the playhead stays put. Toasts report how each
 * attempt ended.
 */
import { ref } from 'vue'
import { DEFAULT_STILL_MS } from '../../model/limits'
import { clipEndMs, covers, isAudioMime, isOpenSlot } from '../../model/media'
import { AI_VIDEO_MS, VOICE_BLOCK_MS } from '../../model/store/newClips'
import { clockLabel } from '../../model/time'
import type { EditorClip, EditorTrack, ShelfItem } from '../../model/types'
import type { RecordedMedia } from '../../media-tools/recording/recordedMedia'
import type { LibraryDragData } from '../../panels/library/libraryItems'
import type { MusicTrack } from '../../services/contentApi'
import { recoverTakes, type RecoveredTake } from '../../services/project/unfinishedTakes'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { EditorContext } from '../editorContext'
import type { ToastTone } from '../editorToast'
import { mediaOf } from '../mediaShelf'
import type { Notices } from '../notices/useNotices'
import { fillOpenSlot } from '../templates/fillOpenSlot'
import { findMedia } from './foundMedia'
import { keepFile, keepTake } from './keepingFiles'
import type { useMediaImport } from './useMediaImport'
import {
  lengthOnTimeline,
  pickTrackWithRoom,
  placeAtPlayhead,
  placeDropped,
  soundTrackWithRoom,
} from './placing'

/** Puts what the library, the stage and the recorder offer into the project. */
export function useMediaAdding(
  { comp, playback, shelf, showToast, props }: EditorContext,
  notices: Notices,
  { pageUrlOf, whilePending }: Pick<ReturnType<typeof useMediaImport>, 'pageUrlOf' | 'whilePending'>,
) {
  const isTakeUploading = ref(false)

  async function addRecordedMedia(take: RecordedMedia): Promise<void> {
    const { kind, settle, flaw } = take
    const isVoice = kind === 'audio'
    isTakeUploading.value = true
    // The flag is cleared in finally, so a rejected keep doesn't leave it set. Nothing after this
    // line runs in that case.
    const { media, isSafe, uploadFailed } = await keepRecorded(take).finally(
      () => (isTakeUploading.value = false),
    )
    settle(media) // it finds its project also when that was closed meanwhile
    shelf.add(media)
    // The playhead is read after the wait, so the take lands where the playhead stands once
    // keeping is done, not where it stood when the recording ended.
    placeAtPlayhead(comp, media, kind, playback.playheadMs.value)
    // The dialog, which tells it too, has closed by now.
    const tell = (text: string, tone?: ToastTone) =>
      flaw ? showToast(`${text}. ${flaw}`, 'warning') : showToast(text, tone)
    // Three outcomes: uploaded; not uploaded but kept on the device, to be retried; neither, which
    // is a warning because an export may lack the take. A flaw is appended to whichever text
    // applies and makes it a warning.
    if (!uploadFailed) {
      tell(isVoice ? '🎙️ Voiceover added to your timeline' : '🎬 Recording added to your timeline')
    } else if (isSafe) tell('Recording kept safe on this device — the upload will retry', 'info')
    else tell('Recording added — but the upload failed, so export may skip it', 'warning')
  }

  // The bytes come in two shapes: a file the device has already kept, which needs no object URL,
  // or a blob, which is kept under its name with the rounded duration as id suffix.
  function keepRecorded({ bytes, objectUrl, filename: name, mimeType, ...take }: RecordedMedia) {
    const { durationMs } = take
    const extra = { durationMs, ...takeLook(take) }
    return 'kept' in bytes
      ? keepTake(props, notices, { kept: bytes.kept, name, mimeType, extra })
      : keepFile(props, notices, {
          bytes: bytes.blob,
          name,
          mimeType,
          url: objectUrl,
          idSuffix: Math.round(durationMs),
          extra,
        })
  }

  /** Recordings that were cut off come back among the media. */
  async function recoverRecordings(): Promise<void> {
    const project = useEditorSession().vaultKey()
    // The callback runs for a take that still has to be kept. A known duration is used as it is,
    // and the file is probed only when there is none.
    const recovered = await recoverTakes(project, props.orgId ?? '', async ({ kept, mimeType, ...take }) => {
      const { name, url } = kept.file
      const durationMs = kept.durationMs ?? (await findMedia(url, mimeType)).durationMs
      const extra = { durationMs, ...takeLook(take) }
      return (await keepTake(props, notices, { kept, name, mimeType, extra })).media
    })
    // This filter also acts: giveToVoiceBlock writes the take into its block. It must therefore
    // run once for each take and in order, since the last take for a block wins. An earlier take
    // for that block counts as given too and doesn't reach the shelf.
    const missing = recovered
      .filter(take => !giveToVoiceBlock(take))
      .map(({ media }) => media)
      .filter(({ orgFileId }) => !shelf.holds(orgFileId))
    missing.forEach(shelf.add)
    if (missing.length > 0) showToast('A recording that was cut off is back — find it in your media', 'info')
  }

  /** Answers false where no block waits for the take. */
  function giveToVoiceBlock({ media: { orgFileId }, voiceClipId }: RecoveredTake): boolean {
    // Falsy when the take names no block, when the clip is gone, or when the clip has no voice
    // state.
    const block = voiceClipId && comp.clipById(voiceClipId)?.voice
    if (!block) return false
    // A block that already has this recording is left alone, so running recovery again neither
    // edits the project nor repeats the toast.
    if (block.recordingOrgFileId !== orgFileId) {
      comp.setVoiceState(voiceClipId, { recordingOrgFileId: orgFileId })
      showToast('What you recorded for a voiceover is back in its block', 'info')
    }
    return true
  }

  async function addCapturedFrame({ blob, atMs }: { blob: Blob; atMs: number }): Promise<void> {
    const time = clockLabel(atMs)
    // Only the digits of the clock label go into the file name: 83 450 ms reads "01:23.4" and
    // gives "frame-01234.png". The blob size is added as id suffix, which helps to tell apart
    // frames with the same label.
    const keeping = keepFile(props, notices, {
      bytes: blob,
      name: `frame-${time.replace(/\D/g, '')}.png`,
      mimeType: 'image/png',
      url: pageUrlOf(blob),
      idSuffix: blob.size,
      extra: { label: `Frame ${time}` },
    })
    const { media, isSafe, uploadFailed } = await whilePending(`Frame ${time}`, keeping)
    shelf.add(media)
    // An upload that failed is mentioned only if the device has no copy either.
    if (uploadFailed && !isSafe) {
      showToast('Frame saved — the upload failed, so export may skip it', 'warning')
    } else showToast('📸 Frame saved to your media')
  }

  /** What clicks put in while the playhead stood still. */
  let row: { playheadMs: number; clipIds: string[] } = { playheadMs: 0, clipIds: [] }

  /** Items clicked one after another line up in that order, for as long as the playhead stays. */
  function nextInRow(first: EditorTrack): { track: EditorTrack; atMs: number } {
    // Finds the layer and time for the next clicked item. After a 3000 ms clip placed at playhead
    // 0 the next one starts at 3000, though the playhead is still at 0. A moved playhead starts an
    // empty row.
    const playheadMs = playback.playheadMs.value
    if (row.playheadMs !== playheadMs) row = { playheadMs, clipIds: [] }
    // Ids are looked up afresh because clips may have been undone or removed since; those are
    // passed over and the row goes on from the last one still there. Sound and picture clips share
    // the list but continue separately, by the kind of their layer.
    const last = row.clipIds
      .map(id => comp.clipById(id))
      .findLast(clip => clip && comp.trackKindOf(clip.trackId) === first.kind)
    const track = comp.composition.tracks.find(({ id }) => id === last?.trackId) ?? first
    return { track, atMs: last ? clipEndMs(last) : playheadMs }
  }

  /** Answers false when the clip is no slot that waits for a picture or a film. */
  function fillSlot(clip: EditorClip | null | undefined, item: ShelfItem): boolean {
    // Sounds never fill a slot, so the caller goes on and places them as clips.
    if (!clip || !isOpenSlot(clip) || isAudioMime(item.mimeType)) return false
    const refusal = fillOpenSlot({ comp, showToast }, clip.id, mediaOf(shelf.knownItem(item)))
    // A refusal still answers true: the item was meant for the slot, and the caller must not add
    // it as a clip besides.
    if (refusal) showToast(refusal, 'warning')
    else comp.selectClip(comp.openSlots[0]?.id ?? clip.id) // the next click fills the next slot
    return true
  }

  function addShelfItemAtPlayhead(item: ShelfItem): void {
    if (fillSlot(comp.selectedClip, item)) return
    const isSound = isAudioMime(item.mimeType)
    // The sound layer may be created in here, so it belongs to the same undo step as the clip.
    comp.asOneStep(() => {
      const first = isSound ? comp.ensureAudioTrack() : comp.mainTrack
      if (!first) return
      const media = mediaOf(shelf.knownItem(item))
      const { track, atMs } = nextInRow(first)
      // Only sounds look for another layer when the wanted one is taken. Pictures stay on the main
      // layer, at the time the row gave.
      const free = isSound ? soundTrackWithRoom(comp, atMs, lengthOnTimeline(media), track) : track
      const clip = comp.addFileClip(free.id, media, atMs)
      row.clipIds.push(clip.id)
    })
    showToast(isSound ? 'Added to the audio layer' : 'Added to the timeline')
  }

  async function addMusicTrack(track: MusicTrack): Promise<void> {
    // The playhead is read before the URL is fetched, so the music lands where it stood at the
    // click even if it moves meanwhile.
    if (await placeMusic(track, playback.playheadMs.value, null)) showToast(`♫ ${track.name} added`)
  }

  /** Answers false, having told so, when the track can't be had: it would be silent here and sound in the film. */
  async function placeMusic(track: MusicTrack, atMs: number, target: EditorTrack | null): Promise<boolean> {
    const { trackId, name, durationSeconds = 0 } = track
    // Null and the empty string differ here: null means that fetching failed or gave nothing and
    // stops the adding, while '' means that the host offers no resolver, and the track is added
    // without a URL.
    const srcUrl = props.resolveTrackUrl ? await props.resolveTrackUrl(trackId).catch(() => null) : ''
    if (srcUrl === null) {
      showToast(`“${name}” couldn’t be loaded — try again`, 'warning')
      return false
    }
    const durationMs = durationSeconds * 1000
    const media = { orgFileId: `music:${trackId}`, srcUrl, mimeType: 'audio/mpeg', durationMs, label: name }
    comp.asOneStep(() => {
      const free = soundTrackWithRoom(comp, atMs, durationMs, target ?? undefined)
      comp.addFileClip(free.id, media, atMs)
    })
    return true
  }

  function dropLibraryItem(drop: { track: EditorTrack; atMs: number; data: string }): void {
    const dropped = parsedDrag(drop.data)
    // A drop left of the timeline's start counts as time 0, so -20 becomes 0.
    const atMs = Math.max(0, drop.atMs)
    if (dropped?.kind === 'file') {
      // An open slot under the pointer takes the file first; only without one does the file become
      // a clip of its own.
      const under = comp.clipsOf(drop.track.id).find(clip => covers(clip, atMs))
      if (!fillSlot(under, dropped.media))
        placeDropped(comp, mediaOf(shelf.knownItem(dropped.media)), drop.track, atMs)
    }
    // Music dropped on a layer of another kind is ignored. The landing preview applies the same
    // condition, so the two have to change together.
    if (dropped?.kind === 'music' && drop.track.kind === 'audio') {
      void placeMusic(dropped.track, atMs, drop.track)
    }
    if (dropped?.kind === 'ai') dropAiBlock(dropped.aiKind, drop.track, atMs)
  }

  function dropAiBlock(kind: 'video' | 'image' | 'voice', target: EditorTrack, atMs: number): void {
    const block = comp.asOneStep(() => {
      if (kind === 'voice') {
        // The layer under the pointer is merely a preference: a voice block dropped on a video
        // layer goes to a sound layer with room.
        const preferred = target.kind === 'audio' ? target : undefined
        return comp.addVoiceBlock(soundTrackWithRoom(comp, atMs, VOICE_BLOCK_MS, preferred).id, atMs)
      }
      const lengthMs = kind === 'video' ? AI_VIDEO_MS : DEFAULT_STILL_MS
      // A film or still dropped on a sound layer tries the main layer instead. If no layer can be
      // had, the step gives back nothing and the warning below appears.
      const preferred = target.kind === 'video' ? target : comp.mainTrack
      const track = pickTrackWithRoom(comp, 'video', preferred, atMs, lengthMs)
      return track && comp.addAiBlock(track.id, kind, atMs)
    })
    if (!block) showToast('Drop AI blocks on a video layer', 'warning')
    else if (kind !== 'voice') showToast(`✨ AI ${kind} block — add a prompt`)
  }

  return {
    isTakeUploading,
    addRecordedMedia,
    recoverRecordings,
    addCapturedFrame,
    addShelfItemAtPlayhead,
    addMusicTrack,
    dropLibraryItem,
  }
}

/**
 * Label and sound flag of a take. The flag is written only for a film without sound, and is
 * otherwise left out rather than set to true.
 */
const takeLook = ({ kind, hasAudio }: Pick<RecordedMedia, 'kind' | 'hasAudio'>) => ({
  label: kind === 'audio' ? 'Voiceover' : 'Recording',
  ...(kind === 'video' && !hasAudio && { hasAudio: false }),
})

/** Null for what was not dragged out of the library. */
function parsedDrag(data: string): LibraryDragData | null {
  // Drag data can be any text. Text that isn't JSON throws and ends as null, as do JSON null and
  // objects without the id that the drop needs, such as {"kind":"file"}.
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

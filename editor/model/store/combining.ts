/*
 * Joins clips of one layer into a combined clip, takes it apart again, and puts media into empty
 * slots. A combined clip is nothing but a `compoundId` shared by its members, which stay separate
 * clips in the composition. Asking whether clips can be combined and combining them run the same
 * checks with different wording. An edit that is refused returns before history is recorded, so
 * nothing has changed.
 */
import { clipEndMs, isAudioMime, isImageMime, makeId } from '../media'
import { lengthLabel } from '../time'
import type { EditorClip, MediaItem } from '../types'
import { assignFields } from './copies'
import { knownLength, sourceLengthOf } from './newClips'
import { collides } from './placing'
import { inStartOrder, type StoreState } from './state'

/** Larger gaps between clips keep them from being combined. */
const MAX_GAP_MS = 4

export function combineEdits(state: StoreState) {
  const { history, selection } = state

  // Repeated ids count once and unknown ones are dropped, so the same clip named twice does not
  // pass as two.
  const found = (clipIds: string[]) => [...new Set(clipIds)].flatMap(id => state.clip(id) ?? [])
  const onOneLayer = (clips: EditorClip[]) => clips.every(({ trackId }) => trackId === clips[0]?.trackId)

  // A clip whose `compoundId` nobody else shares counts as single and may be combined anew.
  const isCombined = (clip: EditorClip) => state.combinedWith(clip).length > 1

  // Looks only at the layer of the first clip, so callers check `onOneLayer` before. They also
  // rule out short lists, because the span of no clips would be infinite.
  function hasStrangerBetween(clips: EditorClip[]): boolean {
    const startMs = Math.min(...clips.map(clip => clip.startMs))
    const durationMs = Math.max(...clips.map(clipEndMs)) - startMs
    return state
      .clipsOf(clips[0]?.trackId ?? '')
      .some(clip => !clips.includes(clip) && collides(startMs, durationMs, clip.startMs, clip.durationMs))
  }

  function hasGap(clips: EditorClip[]): boolean {
    // Measures from the end of one clip to the start of the next: after an end at 1000, a start at
    // 1004 still touches and 1005 is a gap. Overlaps give a negative distance and pass.
    return inStartOrder(clips).some((clip, i, all) => {
      const before = all[i - 1]
      return before !== undefined && clip.startMs - clipEndMs(before) > MAX_GAP_MS
    })
  }

  function combineError(clips: EditorClip[]): string | null {
    if (clips.length < 2) return 'Select at least two clips to combine.'
    if (!onOneLayer(clips)) return 'Combine clips on the same layer.'
    if (clips.some(isCombined)) return 'One of these is already a combined clip.'
    if (hasStrangerBetween(clips)) return 'Another clip sits between these — combine only the touching run.'
    if (hasGap(clips)) return 'Close the gap between these first — a combined clip has no holes.'
    return null
  }

  return {
    combinableReason(clipIds: string[]): string | null {
      const clips = found(clipIds)
      if (clips.length < 2) return 'Select two or more clips.'
      if (clips.some(isCombined)) return 'Already combined.'
      if (!onOneLayer(clips)) return 'They must be on the same layer.'
      if (hasStrangerBetween(clips)) return 'Another clip sits between them.'
      if (hasGap(clips)) return 'Close the gap between them first.'
      return null
    },

    combineClips(clipIds: string[]): { compoundId: string } | { error: string } {
      const clips = found(clipIds)
      const error = combineError(clips)
      if (error) return { error }
      history.record()
      const compoundId = makeId('cmp')
      // Safe to overwrite only because `combineError` has turned away clips that already belong
      // together with others.
      for (const clip of clips) clip.compoundId = compoundId
      selection.set(inStartOrder(clips).map(({ id }) => id))
      return { compoundId }
    },

    uncombine(clipId: string): boolean {
      const clip = state.clip(clipId)
      // The id of any member will do, since the whole group is looked up from it.
      const members = clip ? state.combinedWith(clip) : []
      if (members.length < 2) return false
      history.record()
      for (const member of members) delete member.compoundId
      return true
    },

    compoundOf(clipId: string): EditorClip[] {
      const clip = state.clip(clipId)
      return clip ? state.combinedWith(clip) : []
    },

    isCompound(clipId: string): boolean {
      const clip = state.clip(clipId)
      return clip !== undefined && state.combinedWith(clip).length > 1
    },

    fillSlotClip(clipId: string, media: MediaItem): { ok: true } | { ok: false; reason: string } {
      const clip = state.clip(clipId)
      const slot = clip?.slot
      if (!clip || !slot) return { ok: false, reason: 'That spot is already filled.' }
      const { orgFileId, srcUrl, mimeType, label } = media
      // Sound may fill a slot on an audio layer only.
      if (isAudioMime(mimeType) && state.track(clip.trackId)?.kind !== 'audio') {
        return { ok: false, reason: `“${slot.label}” needs a picture or a film, and this is a sound.` }
      }
      const durationMs = knownLength(media.durationMs)
      // Images have no length to run out of, and media of unknown length is let through. A film of
      // 4000 ms is refused for a slot of 5000 ms, while one of 6000 ms fits and plays its first
      // 5000.
      if (!isImageMime(mimeType) && durationMs && durationMs < clip.durationMs) {
        const length = lengthLabel(clip.durationMs)
        return { ok: false, reason: `“${slot.label}” needs a clip at least ${length} long.` }
      }
      history.record()
      // Start and length of the clip stay as the slot had them, and only the source changes.
      // Giving `slot` as undefined removes the field, which is what makes the spot count as
      // filled.
      assignFields(clip, {
        orgFileId,
        srcUrl,
        mimeType,
        inMs: 0,
        slot: undefined,
        srcDurationMs: sourceLengthOf(media),
        label: label || slot.label,
      })
      selection.primaryId.value = clip.id
      return { ok: true }
    },
  }
}

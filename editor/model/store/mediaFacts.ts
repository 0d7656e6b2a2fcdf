/*
 * Keeps clips in step with their media files: swapped ids, sources that cannot be resolved, and
 * replacements. Most changes go through `changeEverywhere`, which applies them to the live clips,
 * the undo history and the clipboard without an undo step. `resolveClipSource` is the exception:
 * it records a step and changes the live clips alone.
 */
import type { EditorClip, MediaItem, UnresolvedSource } from '../types'
import { reviseClipboard } from './clipboard'
import { assignFields } from './copies'
import { sourceLengthOf } from './newClips'
import type { StoreState } from './state'

/**
 * Changes clips now and in every state that undo or redo can bring back. For what is true of files and blocks
 * whatever the user edits: where a file is, what became of an upload or a generation. Answers the changed clips.
 */
export function changeEverywhere(
  { composition, history }: StoreState,
  concerns: (clip: EditorClip) => boolean,
  change: (clip: EditorClip) => void,
): EditorClip[] {
  // The list is fixed before anything changes, since `change` can make `concerns` false, as
  // marking a clip unresolved does.
  const changed = composition.clips.filter(concerns)
  // First the past: `concerns` may depend on what `change` does to the live clips.
  history.revise(concerns, change)
  reviseClipboard(concerns, change)
  changed.forEach(change)
  return changed
}

export function mediaFacts(state: StoreState) {
  const { composition, history } = state

  return {
    swapMediaId(oldId: string, newId: string): void {
      // An empty id would match nothing meaningful or wipe the reference, so it is refused.
      if (!oldId || !newId || oldId === newId) return
      changeEverywhere(
        state,
        clip =>
          clip.orgFileId === oldId || usesInCleanup(clip, oldId) || clip.voice?.recordingOrgFileId === oldId,
        clip => {
          // Each reference is compared by itself, because one clip can name the file in several
          // places.
          if (clip.orgFileId === oldId) clip.orgFileId = newId
          if (clip.voice?.recordingOrgFileId === oldId) clip.voice.recordingOrgFileId = newId
          if (clip.voiceCleanup?.originalOrgFileId === oldId) clip.voiceCleanup.originalOrgFileId = newId
          if (clip.voiceCleanup?.cleanedOrgFileId === oldId) clip.voiceCleanup.cleanedOrgFileId = newId
        },
      )
    },

    markUnresolved(mediaId: string, mark: UnresolvedSource): boolean {
      // Clips that already have a mark keep it. The answer is therefore false when every live clip
      // of the file was marked before.
      const concerns = (clip: EditorClip) => clip.orgFileId === mediaId && !clip.unresolved
      return changeEverywhere(state, concerns, clip => (clip.unresolved = { ...mark })).length > 0
    },

    restoreSource(mediaId: string, url: string): boolean {
      const uses = (clip: EditorClip) => clip.orgFileId === mediaId
      // Has to be read first, as the next call clears the marks.
      const wasMarked = composition.clips.some(clip => uses(clip) && clip.unresolved)
      changeEverywhere(state, uses, clip => assignFields(clip, { srcUrl: url, unresolved: undefined }))
      return wasMarked
    },

    relinkSource(mediaId: string, target: { orgFileId: string; srcUrl: string; mimeType?: string }): boolean {
      const { orgFileId, srcUrl, mimeType } = target
      const found = changeEverywhere(
        state,
        clip => clip.orgFileId === mediaId,
        clip =>
          assignFields(clip, { orgFileId, srcUrl, ...(mimeType && { mimeType }), unresolved: undefined }),
      )
      return found.length > 0
    },

    unresolvedClips: () => composition.clips.filter(clip => clip.unresolved),

    resolveClipSource(
      clipId: string,
      media: Pick<MediaItem, 'orgFileId' | 'srcUrl'> & Partial<MediaItem>,
    ): void {
      const clip = state.clip(clipId)
      if (!clip) return
      history.record()
      const { orgFileId, srcUrl, mimeType, durationMs, label } = media
      // Clips that share the file are replaced together. Without an id the clip stands alone,
      // because comparing undefined ids would pick up every other clip that lacks one. The list is
      // complete before the loop gives `clip` its new id.
      const sharing = clip.orgFileId
        ? composition.clips.filter(other => other.orgFileId === clip.orgFileId)
        : [clip]
      for (const user of sharing) {
        // A missing type or label keeps the clip's own, whereas the length is worked out anew.
        // `hasAudio` is stored only when it is false.
        assignFields(user, {
          orgFileId,
          srcUrl,
          ...(mimeType && { mimeType }),
          ...(label && { label }),
          srcDurationMs: sourceLengthOf({ mimeType: mimeType ?? user.mimeType ?? '', durationMs }),
          hasAudio: media.hasAudio === false ? false : undefined,
          unresolved: undefined,
          voiceCleanup: undefined, // of the former recording, which “Remove cleanup” would bring back
        })
      }
    },
  }
}

function usesInCleanup({ voiceCleanup }: EditorClip, mediaId: string): boolean {
  return voiceCleanup?.originalOrgFileId === mediaId || voiceCleanup?.cleanedOrgFileId === mediaId
}

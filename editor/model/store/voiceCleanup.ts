/*
 * Puts a cleaned recording in place of a clip's file and switches back to the original on request.
 * The ids of both files stay in the clip's `voiceCleanup`, while the addresses sit in one map that
 * the methods share, outside the clip. Switching files is recorded in history; filling in an
 * address afterwards is not.
 */
import type { EditorClip, VoiceCleanup } from '../types'
import { assignFields } from './copies'
import type { StoreState } from './state'

export interface CleanedFile {
  orgFileId: string
  srcUrl?: string
  streamPath: string
  strength: VoiceCleanup['strength']
  noiseFloorBeforeDb?: number | null
  noiseFloorAfterDb?: number | null
}

/**
 * Clips that switch between their recorded and their cleaned file. The addresses of both are remembered while
 * the editor is open; for one that is not known the caller is told the media id, finds its address and hands
 * it to `setCleanupSrcUrl`.
 */
export function voiceCleanupEdits(state: StoreState) {
  const { history } = state
  const urls = new Map<string, string>()

  function learn(mediaId: string | undefined, url: string | undefined): void {
    // An unknown address is not stored, so it cannot displace one that is known.
    if (mediaId && url) urls.set(mediaId, url)
  }

  function play(clip: EditorClip, mediaId: string): string | null {
    const srcUrl = urls.get(mediaId)
    assignFields(clip, { orgFileId: mediaId, srcUrl })
    return srcUrl ? null : mediaId
  }

  return {
    applyVoiceCleanup(clipId: string, cleaned: CleanedFile): void {
      const clip = state.clip(clipId)
      if (!clip?.orgFileId) return
      history.record()
      const { orgFileId, srcUrl, voiceCleanup: earlier } = clip
      // Cleaning a second time keeps the first original. Otherwise the file cleaned before would
      // be taken for the recording.
      const originalOrgFileId = earlier?.originalOrgFileId ?? orgFileId
      // A blob address ends with the page that made it, so it is not kept as a lasting path.
      const originalStreamPath =
        earlier?.originalStreamPath ?? (srcUrl?.startsWith('blob:') ? undefined : srcUrl)
      // The clip's address belongs to the original only while that one plays. With a cleaned file
      // playing, it would be remembered under the wrong id.
      if (!earlier || earlier.bypass) learn(originalOrgFileId, srcUrl)
      learn(cleaned.orgFileId, cleaned.srcUrl)
      assignFields(clip, {
        orgFileId: cleaned.orgFileId,
        ...(cleaned.srcUrl && { srcUrl: cleaned.srcUrl }),
        mimeType: 'audio/mpeg',
        voiceCleanup: {
          originalOrgFileId,
          originalStreamPath,
          cleanedOrgFileId: cleaned.orgFileId,
          cleanedStreamPath: cleaned.streamPath,
          strength: cleaned.strength,
          bypass: false,
          noiseFloorBeforeDb: cleaned.noiseFloorBeforeDb ?? null,
          noiseFloorAfterDb: cleaned.noiseFloorAfterDb ?? null,
        },
      })
    },

    setCleanupBypass(clipId: string, bypass: boolean): string | null {
      const clip = state.clip(clipId)
      const cleanup = clip?.voiceCleanup
      if (!clip || !cleanup) return null
      history.record()
      // Has to come before `play`, which replaces the id and the address of the clip.
      learn(clip.orgFileId, clip.srcUrl)
      cleanup.bypass = bypass
      return play(clip, bypass ? cleanup.originalOrgFileId : cleanup.cleanedOrgFileId)
    },

    setCleanupSrcUrl(clipId: string, mediaId: string, url: string): void {
      const clip = state.clip(clipId)
      // The address may arrive after the clip has switched again. It is dropped then, so a clip
      // does not get the address of another file.
      if (clip?.orgFileId !== mediaId) return
      clip.srcUrl = url
      learn(mediaId, url)
    },

    removeVoiceCleanup(clipId: string): string | null {
      const clip = state.clip(clipId)
      const cleanup = clip?.voiceCleanup
      if (!clip || !cleanup) return null
      history.record()
      // `cleanup` still holds the object, so the original's id can be read after the field is
      // gone.
      delete clip.voiceCleanup
      return play(clip, cleanup.originalOrgFileId)
    },
  }
}

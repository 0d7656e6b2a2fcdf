/*
 * Wraps the cloud's caption calls for the editor and sorts their failures. Each method asks for
 * the workspace id anew, so a switch of workspace takes effect at the next call, and without an id
 * no request is sent. Generating and translating share one helper that either throws the cloud's
 * refusal or gives null.
 */
import type { CaptionSegment } from '../../model/store/captionSegments'
import type { ApiResponse } from '../../services/apiResponse'
import { refusalFrom } from '../../services/cloudRefusal'
import type { EditorHostServices } from '../../workspace/editorContract'
import { VideoEditorApi } from '../../services/videoEditorApi'

type CaptionServices = Required<
  Pick<EditorHostServices, 'captionAbilities' | 'captionProgress' | 'generateCaptions' | 'translateCaptions'>
>

/** Captions made and translated by the cloud. Null when it could not; rejects with its reason where it gave one. */
export function createCaptionServices(orgIdNow: () => string | null): CaptionServices {
  return {
    async captionAbilities() {
      const orgId = orgIdNow()
      return orgId ? ((await VideoEditorApi.captionAbilities(orgId)).data ?? null) : null
    },

    async captionProgress() {
      const orgId = orgIdNow()
      // No workspace, no answer and no share all count as 0.
      return (orgId && (await VideoEditorApi.captionProgress(orgId)).data?.share) || 0
    },

    async generateCaptions(request) {
      const orgId = orgIdNow()
      if (!orgId) return null
      const answer = await VideoEditorApi.generateCaptions(orgId, request)
      const { data, error, status } = answer
      // Has to come before the check for data, or the reason would be thrown as a refusal instead
      // of being returned with empty lists.
      if (status === 501 && error) return { segments: [], words: [], reason: error } // it never can
      if (!data) return refused(answer)
      // The lists come after the spread, so a missing one becomes an empty array.
      return { ...data, segments: data.segments ?? [], words: data.words ?? [] }
    },

    async translateCaptions(segments: CaptionSegment[], targetLanguages) {
      const orgId = orgIdNow()
      if (!orgId) return null
      const answer = await VideoEditorApi.translateCaptions(orgId, { segments, targetLanguages })
      return answer.data?.translations ?? refused(answer)
    },
  }
}

/**
 * Returns null or throws, so callers can end with it in place of a result.
 */
function refused(answer: ApiResponse): null {
  const refusal = refusalFrom(answer)
  if (refusal) throw refusal
  return null
}

import type { CaptionSegment } from '../../model/store/captionSegments'
import type { EditorHostServices } from '../../workspace/editorContract'
import { VideoEditorApi } from '../../services/videoEditorApi'

type CaptionServices = Required<
  Pick<EditorHostServices, 'captionAbilities' | 'captionProgress' | 'generateCaptions' | 'translateCaptions'>
>

/** Captions made and translated by the cloud; null when it could not. */
export function createCaptionServices(orgIdNow: () => string | null): CaptionServices {
  return {
    async captionAbilities() {
      const orgId = orgIdNow()
      return orgId ? ((await VideoEditorApi.captionAbilities(orgId)).data ?? null) : null
    },

    async captionProgress() {
      const orgId = orgIdNow()
      return (orgId && (await VideoEditorApi.captionProgress(orgId)).data?.share) || 0
    },

    async generateCaptions(request) {
      const orgId = orgIdNow()
      if (!orgId) return null
      const { data, error, status } = await VideoEditorApi.generateCaptions(orgId, request)
      // A cloud that can't do it says why.
      if (!data) return status === 501 && error ? { segments: [], words: [], reason: error } : null
      return { ...data, segments: data.segments ?? [], words: data.words ?? [] }
    },

    async translateCaptions(segments: CaptionSegment[], targetLanguages) {
      const orgId = orgIdNow()
      if (!orgId) return null
      const { data } = await VideoEditorApi.translateCaptions(orgId, { segments, targetLanguages })
      return data?.translations ?? null
    },
  }
}

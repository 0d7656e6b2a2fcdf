/*
 * Offers caption and template calls to the cloud as two sets of services. Both ask for the
 * workspace id at each call and send nothing without one. The template services also depend on the
 * editor session: it says which project a template goes into or is made from, saves pending work
 * and resolves media addresses. Failures come back in different shapes, as null, false, an error
 * text or a thrown error, so callers have to handle each method by its own result.
 */
import type { EditorComposition } from '../../model/types'
import type { MediaUrls } from '../../services/project/projectMedia'
import { useEditorSession } from '../../services/project/useEditorSession'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type {
  CaptionAnswer,
  CaptionSegment,
  TemplateList,
  TemplateSave,
  TemplateUse,
} from '../../services/videoEditorRecords'

type OrgId = () => string | null

/** Captions made and translated by the cloud; null when it could not. */
export function createCaptionServices(orgIdNow: OrgId) {
  return {
    async generateCaptions(request: object): Promise<Required<Omit<CaptionAnswer, 'reason'>> | null> {
      const orgId = orgIdNow()
      // A missing workspace and an answer without data both end in the same null; the error text
      // isn't passed on.
      const answer = orgId && (await VideoEditorApi.generateCaptions(orgId, request)).data
      if (!answer) return null
      // Fills in whatever the answer leaves out, so callers get every field: an answer with
      // segments alone gets no words, a range of 0 to 0 and "en".
      const { segments = [], words = [], analyzedStartMs = 0, analyzedEndMs = 0, language = 'en' } = answer
      return { segments, words, analyzedStartMs, analyzedEndMs, language }
    },

    async translateCaptions(
      segments: CaptionSegment[],
      targets: { code: string; label: string }[],
    ): Promise<Record<string, string[]> | null> {
      const orgId = orgIdNow()
      if (!orgId) return null
      // Only the codes are sent; the labels stay here.
      const targetLanguages = targets.map(({ code }) => code)
      const { data } = await VideoEditorApi.translateCaptions(orgId, { segments, targetLanguages })
      return data?.translations ?? null
    },
  }
}

/** The workspace's templates, for the project that is open. */
export function createTemplateServices(orgIdNow: OrgId) {
  const session = useEditorSession()

  // Runs a request that matters only for its success: true when data came back, false without a
  // workspace or data.
  async function isDone(ask: (orgId: string) => Promise<{ data?: unknown }>): Promise<boolean> {
    const orgId = orgIdNow()
    return orgId !== null && Boolean((await ask(orgId)).data)
  }

  return {
    async list(): Promise<TemplateList | null> {
      const orgId = orgIdNow()
      return (orgId && (await VideoEditorApi.listTemplates(orgId)).data) || null
    },

    async use(
      templateId: string,
      fills: TemplateUse['fills'],
    ): Promise<{ composition: EditorComposition; mediaUrls: MediaUrls } | null> {
      const orgId = orgIdNow()
      const intoFileId = session.projectFileId.value
      // Null means there was nowhere to put the template, whereas a request that brings no data
      // throws.
      if (!orgId || !intoFileId) return null
      const { data, error } = await VideoEditorApi.useTemplate(orgId, templateId, { intoFileId, fills })
      if (!data) throw new Error(scrubErrorMessage(error) || 'Template failed')
      const { composition, media } = data
      // The composition refers to media that the editor still needs addresses for, so these are
      // resolved before both are handed over together.
      const mediaUrls = await session.resolveProjectMedia(orgId, { composition, media })
      return { composition, mediaUrls }
    },

    async save(
      description: Omit<TemplateSave, 'fromFileId'>,
    ): Promise<{ ok: true } | { ok: false; error: string }> {
      const orgId = orgIdNow()
      // Read before the flush, so the template is made from the project that was open at the call,
      // even if another is opened meanwhile.
      const fromFileId = session.projectFileId.value
      if (!orgId || !fromFileId) return { ok: false, error: 'Save the project first.' }
      // The request names the project by its file id and carries no composition, so pending edits
      // are saved first.
      await session.flushSave(orgId)
      const { data, error } = await VideoEditorApi.saveTemplate(orgId, { fromFileId, ...description })
      // The fixed text steps in when scrubbing leaves nothing to show.
      return data ? { ok: true } : { ok: false, error: scrubErrorMessage(error) || 'Could not save' }
    },

    publish: (templateId: string) => isDone(orgId => VideoEditorApi.publishTemplate(orgId, templateId)),
    remove: (templateId: string) => isDone(orgId => VideoEditorApi.deleteTemplate(orgId, templateId)),
  }
}

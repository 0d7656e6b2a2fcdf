import type { EditorComposition } from '../../model/types'
import { scrubErrorMessage } from '../scrubErrorMessage'
import { VideoEditorApi } from '../videoEditorApi'
import type { TemplateUse } from '../videoEditorRecords'
import type { MediaUrls } from './projectMedia'
import { useEditorSession } from './useEditorSession'

interface StartedTemplate {
  composition: EditorComposition
  mediaUrls: MediaUrls
  /** The project that now holds the edit from before; null when there was none. */
  keptAs: string | null
}

interface TemplateStart {
  templateId: string
  fills: TemplateUse['fills']
  /** What the template takes the place of; null when it isn't worth keeping. */
  edit: EditorComposition | null
}

/**
 * The template as it will stand in the open project. It replaces everything there for good, so that the edit from
 * before is first kept as a project of its own. Null for a project that the cloud does not have.
 */
export async function startFromTemplate(
  orgId: string,
  { templateId, fills, edit }: TemplateStart,
): Promise<StartedTemplate | null> {
  const session = useEditorSession()
  const intoFileId = session.projectFileId.value
  if (!intoFileId) return null
  const projectName = `${session.projectName.value || 'Untitled video'} (before the template)`
  const { data, error } = await VideoEditorApi.useTemplate(orgId, templateId, { intoFileId, fills })
  if (!data) throw new Error(scrubErrorMessage(error) || 'Template failed')
  const { composition, media } = data
  const mediaUrls = await session.resolveProjectMedia(orgId, { composition, media })
  if (!edit?.clips.length) return { composition, mediaUrls, keptAs: null }
  const kept = await VideoEditorApi.forkProject(orgId, intoFileId, { projectName, composition: edit })
  if (!kept.data) {
    const why = scrubErrorMessage(kept.error) || 'The cloud did not answer.'
    throw new Error(`Your edit could not be kept beside the template, so nothing was changed. ${why}`)
  }
  session.filesChangedSignal.value++
  return { composition, mediaUrls, keptAs: projectName }
}
